/** A step of the update at launch, which the splash shows below the icon. */
export type SplashStatus =
  | { phase: 'checking' }
  | { phase: 'downloading'; version: string; percent: number }
  | { phase: 'installing'; version: string };
