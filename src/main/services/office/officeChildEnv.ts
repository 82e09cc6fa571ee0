/**
 * The allowed environment variables. Office programs and the spreadsheet engine open files from anyone, so they must
 * not get keys or settings of this program.
 */
const CHILD_ENV_KEYS = [
  ...['APPDATA', 'ComSpec', 'HOME', 'HOMEDRIVE', 'HOMEPATH', 'LANG', 'LOCALAPPDATA', 'NUMBER_OF_PROCESSORS', 'OS'],
  ...['PATH', 'Path', 'PATHEXT', 'PROCESSOR_ARCHITECTURE', 'ProgramData', 'ProgramFiles', 'ProgramFiles(x86)'],
  ...['SystemDrive', 'SystemRoot', 'TEMP', 'TMP', 'TMPDIR', 'USER', 'USERNAME', 'USERPROFILE', 'windir'],
  // Many Linux logins store the key for the display outside of the home folder. Without its path, no window opens.
  ...['XDG_RUNTIME_DIR', 'DISPLAY', 'WAYLAND_DISPLAY', 'XAUTHORITY'],
  // Without these, users of ibus and fcitx can't type Korean.
  ...['XMODIFIERS', 'GTK_IM_MODULE', 'QT_IM_MODULE'],
  ...['TARVEXBRD_OFFICE_SIDECAR', 'OFFICE_DESKTOP_ENABLED'],
];

export function officeChildEnv(env: NodeJS.ProcessEnv = process.env): Record<string, string> {
  return Object.fromEntries(
    CHILD_ENV_KEYS.flatMap((key): [string, string][] => (env[key] === undefined ? [] : [[key, env[key]]])),
  );
}
