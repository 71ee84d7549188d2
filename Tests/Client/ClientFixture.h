#pragma once

#include "Client/Client.h"
#include "GUI/Widget.h"
#include "Platform/Process.h"
#include "Tests/Input.h"
#include "Tests/Service/WebService.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <functional>

/// Writes key.pem and certificate.pem for the host "localhost" into the current folder.
void MakeCertificate();

/// The client against a web service of its own, with a fresh home for what it keeps.
///
///     Start();
///     SignIn();
///     Click(Hub::Pages.settings->signoutbutton);
///     EXPECT_THAT(TakeBoxes(), testing::ElementsAre("Sign out of your account?"));
///
/// `Start` runs it in this process, where its widgets can be asked; `StartProcess` as the program that users start.
class ClientTest : public testing::Test
{
protected:
    using Lines = std::vector<std::string>;

    ClientTest();
    ~ClientTest() override;

    static ServiceContent MakeContent(); ///< one account and an empty channel

    void Start();
    void Stop(); ///< as far as a process can go on after it

    static constexpr int PATIENCE = 60000; // milliseconds; only a fault lasts so long

    /// Keeps the client running until something is true. False when that takes too long.
    static bool Until(const std::function<bool()>& condition);
    static bool Await(const std::function<bool()>& condition); ///< the same without a client in this process
    static void Settle();                                      ///< handles what waits, paints included
    static void Wait(int milliseconds);

    static void Click(const std::shared_ptr<Corvane::Widget>& widget, int button = 1);
    static Corvane::iVec2 GetMiddle(const std::shared_ptr<Corvane::Widget>& widget); ///< on the screen
    static void PointAt(const std::shared_ptr<Corvane::Widget>& widget);
    static void Screenshot(const std::string& name); ///< of the client's window

    bool SignIn(const std::u16string& email = u"ada@example.com", const std::u16string& password = u"pass word+&é");

    // The desktop's programs. A box is closed by its first button unless something else was prepared.
    static Lines TakeBoxes();                         ///< the texts of the message boxes since the last call
    static Lines TakeOpened();                        ///< the addresses and files that were opened
    static void AnswerBoxes(const std::string& code); ///< exit code: 0 is the first button, 1 cancels

    /// Dies with its last owner.
    static std::shared_ptr<Corvane::Platform::ChildProcess> StartProcess(const Lines& environment = {},
                                                                         const Lines& arguments = { "client" });

    std::unique_ptr<WebService> service;
};
