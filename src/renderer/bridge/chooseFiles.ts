/** Files of this computer, none when the user changed their mind. `accept` is as in a file field. */
export async function chooseFiles(accept: string): Promise<File[]> {
  const field = document.createElement('input');
  field.type = 'file';
  field.accept = accept;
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
