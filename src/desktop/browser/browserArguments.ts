/** The command line that turns a browser into the windows of this program. */
export interface BrowserSettings {
  profileFolder: string;
  headless: boolean;
  /** Where the program's own addresses are answered. */
  pagesPort: number;
  /** Other hosts that live on this computer: "*.objects.example=127.0.0.1:43210", several apart by a comma. */
  hostMap: string | undefined;
  /** Fingerprints of the keys that alone may vouch for those hosts. */
  trustedKeys: readonly string[];
  language: string;
  /** Opens a second door for a test controller; its port lands in the profile's "DevToolsActivePort". */
  debuggingPort: boolean;
}

/** Several profiles of the browser on one computer must look like one program to the taskbar. */
const WINDOW_CLASS = 'Tarvexbrd';

/** Large enough for the program's largest window. */
const UNSEEN_SCREEN = '1920x1080';

const STEADY_ARGUMENTS = [
  '--remote-debugging-pipe',
  // Hides the warning bar about the address mapping.
  '--test-type',
  '--no-first-run',
  '--no-default-browser-check',
  '--no-pings',
  '--disable-background-networking',
  '--disable-breakpad',
  '--disable-component-update',
  '--disable-default-apps',
  '--disable-domain-reliability',
  // The program asks about frozen windows itself.
  '--disable-hang-monitor',
  '--disable-search-engine-choice-screen',
  '--disable-sync',
  '--hide-crash-restore-bubble',
  // Without them the browser asks for the system's keyring at every start.
  '--password-store=basic',
  '--use-mock-keychain',
  // Pages behind the address bar, which none of our windows has. They cost seconds of every unseen browser's start.
  '--disable-features=WebUIOmniboxPopup,WebUIOmniboxAimPopup,WebUIOmniboxFullPopup',
  // 3D in software where there is no graphics card.
  '--enable-unsafe-swiftshader',
  `--class=${WINDOW_CLASS}`,
];

export function browserArguments(settings: BrowserSettings): string[] {
  const ownHosts = ['app.localhost', '*.app.localhost'].map((host) => `MAP ${host}:80 127.0.0.1:${settings.pagesPort}`);
  const rules = [...ownHosts, ...hostRules(settings.hostMap)];
  return [
    ...STEADY_ARGUMENTS,
    `--user-data-dir=${settings.profileFolder}`,
    `--host-resolver-rules=${rules.join(',')}`,
    `--lang=${settings.language}`,
    // The browser may not have been installed in the system's language; its pages speak it all the same.
    `--accept-lang=${settings.language}`,
    ...(settings.trustedKeys.length > 0
      ? [`--ignore-certificate-errors-spki-list=${settings.trustedKeys.join(',')}`]
      : []),
    ...(settings.headless ? ['--headless=new', `--screen-info={${UNSEEN_SCREEN}}`] : []),
    ...(settings.debuggingPort ? ['--remote-debugging-port=0'] : []),
  ];
}

const HOST_MAPPING = /^((?:\*\.)?[a-z0-9.-]+)=((?:127\.0\.0\.1|localhost):\d{1,5})$/i;

function hostRules(hostMap = ''): string[] {
  return hostMap
    .split(',')
    .map((mapping) => mapping.trim())
    .filter(Boolean)
    .map((mapping) => {
      const [, host, address] = HOST_MAPPING.exec(mapping) ?? [];
      if (!host) throw Object.assign(new Error(`Not a host mapping: ${mapping}`), { code: 'host_map_invalid' });
      return `MAP ${host}:443 ${address}`;
    });
}
