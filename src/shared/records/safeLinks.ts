/** Links come from imported files and from other users, so only these may be opened. */
const SAFE_LINK = /^(https?:\/\/|mailto:)\S+$/i;

export function isSafeLink(url: string | undefined): url is string {
  return url !== undefined && SAFE_LINK.test(url);
}
