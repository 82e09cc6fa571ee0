/** The menu of common functions also leads to all others. */
const FUNCTION_GROUPS = 'financial logical text date lookup math statistical engineering information database'.split(
  ' ',
);

/** Entries of the editor's menus that are left out. */
const HIDDEN = [
  ...FUNCTION_GROUPS.map((group) => `formula-ui.operation.insert-function.${group}`),
  // The edit rights belong to the project. Colleagues could read and change everything that seems protected.
  'sheet.contextMenu.permission',
  'sheet.command.add-range-protection-from-toolbar',
  'sheet.command.add-range-protection-from-sheet-bar',
  'sheet.command.change-sheet-protection-from-sheet-bar',
  'sheet.command.delete-worksheet-protection-from-sheet-bar',
  'sheet.command.view-sheet-permission-from-sheet-bar',
];

export const MENU = Object.fromEntries(HIDDEN.map((id) => [id, { hidden: true }]));
