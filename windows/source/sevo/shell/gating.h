// Which commands the product configuration keeps from the user, and the tools that commands select.
#pragma once

#include <QString>
#include <vector>

#include "platform/command.h"

/// By the names that resources/gates.txt has for a command's number.
CommandGate GetCommandGate(int id);

/// What stands before the captions of greyed commands in a work mode: "(View Mode)", "(Comment Mode)" or nothing.
QString GetWorkModeMark();

/// The view's tool number for a command; -1 for a command that is no tool.
int ViewToolForCommand(int id);
/// All commands that select a tool.
std::vector<int> GetToolCommands();
/// The first command of a tool number; 0 when there is none.
int CommandForViewTool(int tool);
