/**
 * Shared by the program and the local cloud, so that the program can open the cloud's own pages in the browser. These
 * pages show e-mails and sign users in, so other users of the computer must not be able to open them.
 */
export const LOCAL_CLOUD = {
  /** A file in the cloud's folder, which only its user can read. Contains `secret`, which changes in every run. */
  addressFile: 'address.json',
  secretHeader: 'x-cloud-secret',
  /** A POST request returns a pass, which lets one browser open the pages. */
  browserPassPath: '/_control/browser-pass',
  browserPassParameter: 'pass',
  guardedPages: ['/outbox', '/auth/v1/authorize'],
} as const;
