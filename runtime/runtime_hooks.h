#pragma once

void install_runtime_hooks();  // everything that the libraries below ask of the interpreter
