#pragma once

#include "Table/Table.h"

/// How a table's members are laid out in JSON, whose arrays have no gaps and whose names are texts.
namespace quillmere
{

/// The length of the array that holds the table, with nulls in its gaps. 0 when it takes an object: it has names too,
/// or would be mostly gaps.
int CountPlaces(const table& value);

/// A number as scripts count, in brackets: "[100]". So it comes back as one.
std::string ToMemberName(const tablekey& key);
tablekey ToKey(std::string&& membername);

}
