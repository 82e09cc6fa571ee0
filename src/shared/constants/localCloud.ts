/**
 * What the program and the local cloud must agree on so that the program can open the cloud's own pages in the user's
 * browser. These pages show mails and sign people in, so nobody else on the computer may open them.
 */
export const LOCAL_CLOUD = {
  /** In the cloud's folder, which only its user can read. It holds `secret`, which is new in every run. */
  addressFile: 'address.json',
  secretHeader: 'x-cloud-secret',
  /** POST answers a pass: a text that lets one browser in. */
  browserPassPath: '/_control/browser-pass',
  browserPassParameter: 'pass',
  guardedPages: ['/outbox', '/auth/v1/authorize'],
} as const;
