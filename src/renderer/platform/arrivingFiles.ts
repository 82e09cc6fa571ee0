/** Drops of files that are still being read or downloaded, such as materials of the online library. */

const arriving = new WeakMap<Event, Promise<readonly File[]>>();

/** Drops the files at once, so that the editor can remember the place and the page for them. */
export function dropArrivingFiles(editor: Element, drop: DragEvent, files: Promise<readonly File[]>): void {
  arriving.set(drop, files);
  editor.dispatchEvent(drop);
}

export function filesOfDrop(drop: DragEvent): readonly File[] | Promise<readonly File[]> {
  return arriving.get(drop) ?? [...(drop.dataTransfer?.files ?? [])];
}
