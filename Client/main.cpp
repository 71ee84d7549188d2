/*
 * Hands control to the client and returns its result as exit code.
 */
#include "Client/Client.h"

int main()
{
    return Hub::RunClient();
}
