/** Settings for the command line that makes a browser show the windows of this program. */
export interface BrowserSettings {
  profileFolder: string;
  headless: boolean;
  /** Port of the local server that answers the program's own addresses. */
  pagesPort: number;
  /** Other hosts that are served by this computer: "*.objects.example=127.0.0.1:43210", separated by commas. */
  hostMap: string | undefined;
  /** Fingerprints of the certificate keys that the browser accepts for those hosts. */
  trustedKeys: readonly string[];
  language: string;
  /**
   * Opens a debugging port for a test controller. The browser writes the port number to "DevToolsActivePort" in the
   * profile.
   */
  debuggingPort: boolean;
}

/** The taskbar groups windows by this class, also when several browser profiles are running. */
const WINDOW_CLASS = 'Tarvexbrd';

/** Must be at least as large as the program's largest window. */
const UNSEEN_SCREEN = '1920x1080';

const DISABLED_FEATURES = [
  // These are internal pages for the address bar, which our windows don't have. They delay the start of a headless
  // browser by seconds.
  'WebUIOmniboxPopup',
  'WebUIOmniboxAimPopup',
  'WebUIOmniboxFullPopup',
  // With this feature, the browser stores the compiled scripts of a page but never uses them, and compiles all scripts
  // again at every start.
  'BackgroundResourceFetch',
];

const STEADY_ARGUMENTS = [
  '--remote-debugging-pipe',
  // Hides the browser's warning about the host mapping.
  '--test-type',
  '--no-first-run',
  '--no-default-browser-check',
  '--no-pings',
  '--disable-background-networking',
  '--disable-breakpad',
  '--disable-component-update',
  '--disable-default-apps',
  '--disable-domain-reliability',
  // The program detects pages that hang by itself.
  '--disable-hang-monitor',
  '--disable-search-engine-choice-screen',
  '--disable-sync',
  '--hide-crash-restore-bubble',
  // Without this, the browser deletes the stored data of pages when less than 2 GB of the disk are free, including
  // unsynced edits.
  '--unlimited-storage',
  // Without these, the browser asks for the password of the system's keyring at every start.
  '--password-store=basic',
  '--use-mock-keychain',
  `--disable-features=${DISABLED_FEATURES.join(',')}`,
  // Renders 3D in software if there is no graphics card.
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
    // Makes pages use the system's language even if the browser was installed in another one.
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
