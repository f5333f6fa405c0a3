// Prints the list that the section describes.
#pragma once

void genreport();

void printlab();  // the row of labels, though it may not be full
