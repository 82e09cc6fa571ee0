/**
 * The edit rights belong to the project, so tabs and ranges can't be protected from single users. The editor would still
 * offer it, and colleagues could read and change everything that seems protected.
 */
export const HIDDEN_ENTRIES = Object.fromEntries(
  [
    'sheet.contextMenu.permission',
    'sheet.command.add-range-protection-from-toolbar',
    'sheet.command.add-range-protection-from-sheet-bar',
    'sheet.command.change-sheet-protection-from-sheet-bar',
    'sheet.command.delete-worksheet-protection-from-sheet-bar',
    'sheet.command.view-sheet-permission-from-sheet-bar',
  ].map((id) => [id, { hidden: true }]),
);
