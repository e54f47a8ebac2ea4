// Which commands the product configuration keeps from the user.
#pragma once

#include <QString>

#include "platform/command.h"

/// By the names that resources/gates.txt has for a command's number.
CommandGate GetCommandGate(int id);

/// What stands before the captions of greyed commands in a work mode: "(View Mode)", "(Comment Mode)" or nothing.
QString GetWorkModeMark();
