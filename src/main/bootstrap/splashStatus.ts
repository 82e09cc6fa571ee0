/** A step of the update at launch, shown under the splash icon. */
export type SplashStatus =
  | { phase: 'checking' }
  | { phase: 'downloading'; version: string; percent: number }
  | { phase: 'installing'; version: string };
