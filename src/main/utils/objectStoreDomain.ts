/** Returns the domain of the object store's signed URLs: https://<bucket>.<account id>.<domain>/<key>. */
export function objectStoreDomain(env: Record<string, string | undefined> = process.env): string {
  return env.TARVEXBRD_OBJECT_STORE_DOMAIN?.trim().toLowerCase() || 'r2.cloudflarestorage.com';
}
