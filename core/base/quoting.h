// Texts that another language will read, quoted for that language. Whatever
// comes from outside goes through one of these before it enters Python, XML,
// an editor command, PowerShell or an address.
#pragma once

#include <string>
#include <string_view>

class Json;

/// 'text', or "text" when it holds a single quote and no double quote.
std::string py_str_literal(std::string_view text);
/// None, True, 'text', [1, 2.5], {'key': …}.
std::string py_literal(const Json& value);

/// For text and attribute values alike: & < > " ' and line breaks.
std::string xml_escape(std::string_view text);
/// For HTML text and attribute values in double quotes: & < > ", a single quote stays.
std::string html_escape(std::string_view text);
/// Undoes the five named entities and numeric references.
std::string xml_unescape(std::string_view text);

/// One word of an EAGLE editor command: 'text', a quote inside doubled, and
/// nothing left that could end the command.
std::string eagle_word(std::string_view text);
/// One PowerShell string: 'text', a quote inside doubled.
std::string powershell_literal(std::string_view text);
/// One cell of a CSV file, in quotes where it holds what some program separates cells by. What a spreadsheet would
/// take for a formula gets a "'" in front: all that begins with "=" or "@", and with "+" or "-" unless that is a number
/// or a name.
std::string csv_cell(std::string_view text);
/// A part of an address: everything but A-Z a-z 0-9 - . _ ~ as %XX.
std::string url_component(std::string_view text);
std::string url_decode(std::string_view text);
