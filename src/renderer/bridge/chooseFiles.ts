/** Files of this computer, none when the user changed their mind. `accept` is as in a file field. */
export function chooseFiles(accept: string): Promise<File[]> {
  return choose({ accept });
}

/** All files of the folder that the user chooses, with those of its subfolders. */
export function pickFolderFiles(): Promise<File[]> {
  return choose({ webkitdirectory: true });
}

async function choose(settings: { accept?: string; webkitdirectory?: boolean }): Promise<File[]> {
  const field = document.createElement('input');
  Object.assign(field, { type: 'file', multiple: true, ...settings });
  // In the page, where the program hears of the choice and finds out where the files are.
  field.hidden = true;
  document.body.append(field);
  const chosen = await new Promise<File[]>((resolve) => {
    field.onchange = () => resolve([...(field.files ?? [])]);
    field.oncancel = () => resolve([]);
    field.click();
  });
  field.remove();
  return chosen;
}
