/**
 * Adds a space to each id of an image in the text. Use it for texts of other people that the program adds to a board by
 * itself: the id of a private image of this account would open that image to everybody on the board.
 */
export function splitAssetIds(text: string): string {
  return text.replace(/[0-9a-f]{63}(?=[0-9a-f])/g, '$& ');
}
