// Prints the list that the section describes.
#pragma once

void genreport();
