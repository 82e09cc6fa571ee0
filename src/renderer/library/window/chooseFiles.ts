import { ADDED_FILES } from './addFiles.ts';

export async function chooseFiles(): Promise<File[]> {
  const field = document.createElement('input');
  field.type = 'file';
  field.accept = ADDED_FILES;
  field.multiple = true;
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
