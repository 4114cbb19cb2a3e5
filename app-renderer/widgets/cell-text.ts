/**
 * For a block inside a table cell (cells themselves ignore `calc-size`). Chinese and Japanese text may break anywhere, so
 * a narrow table would squeeze its column to one character instead of scrolling.
 */
export const CELL_TEXT = 'min-w-[calc-size(max-content,min(size,8em))]';
