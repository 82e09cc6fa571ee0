/*
 * Shows the dialogs of macOS through a JavaScript for Automation script that `osascript` runs.
 * `scriptDialogs` supplies the request as JSON text; `run` in the script picks a function by its
 * `kind` and prints a JSON list, or null when a file panel was dismissed.
 */
import { scriptDialogs } from './scriptDialogs.ts';

const SCRIPT = `
ObjC.import('AppKit');

function run([text]) {
  const request = JSON.parse(text);
  $.NSApplication.sharedApplication.setActivationPolicy($.NSApplicationActivationPolicyAccessory);
  $.NSApp.activateIgnoringOtherApps(true);
  return JSON.stringify({ open: choose, folder: choose, save, message }[request.kind](request));
}

function prepare(panel, request) {
  panel.message = request.title;
  if (request.buttonLabel) panel.prompt = request.buttonLabel;
  if (request.folder) panel.directoryURL = $.NSURL.fileURLWithPath(request.folder);
  // The panel knows one list for all filters.
  const extensions = request.filters.flatMap((filter) => filter.extensions);
  if (extensions.length && !extensions.includes('*')) panel.allowedFileTypes = $(extensions);
}

function choose(request) {
  const panel = $.NSOpenPanel.openPanel;
  prepare(panel, request);
  panel.canChooseFiles = request.kind === 'open';
  panel.canChooseDirectories = request.kind === 'folder';
  panel.canCreateDirectories = request.kind === 'folder';
  panel.allowsMultipleSelection = request.multiple;
  if (panel.runModal != $.NSModalResponseOK) return null;
  return ObjC.unwrap(panel.URLs).map((url) => ObjC.unwrap(url.path));
}

function save(request) {
  const panel = $.NSSavePanel.savePanel;
  prepare(panel, request);
  panel.nameFieldStringValue = request.name;
  return panel.runModal == $.NSModalResponseOK ? [ObjC.unwrap(panel.URL.path)] : null;
}

function message(request) {
  const alert = $.NSAlert.alloc.init;
  alert.messageText = request.message;
  alert.informativeText = request.detail;
  if (request.type === 'error') alert.alertStyle = $.NSAlertStyleCritical;
  request.buttons.forEach((label, index) => {
    const button = alert.addButtonWithTitle(label);
    button.keyEquivalent = index === request.defaultId ? '\\r' : index === request.cancelId ? '\\u001b' : '';
  });
  return [alert.runModal - $.NSAlertFirstButtonReturn];
}`;

/** The dialogs of macOS. They have not been tested on a Mac yet. */
export const macPanels = scriptDialogs({
  // `osascript` hands the arguments after the script to its `run` function, so the request must
  // stay last.
  launch: (request) => ({ command: 'osascript', args: ['-l', 'JavaScript', '-e', SCRIPT, request] }),
  decode: (output) => output,
});
