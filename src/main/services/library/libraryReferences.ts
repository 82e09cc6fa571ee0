/**
 * Tells the server which stored assets the library still needs. The library works without this, and the desktop program
 * can't write such references yet, so an error is logged once instead of on every access.
 */
import type { LibraryReferenceAnswer } from '../../../shared/channels/library.ts';

interface ReferenceResult extends LibraryReferenceAnswer {
  upsert?: LibraryReferenceAnswer | undefined;
  stale?: LibraryReferenceAnswer | undefined;
}

const warned = new Set<string>();

export async function withReferences(
  context: string,
  work: Promise<ReferenceResult>,
): Promise<{ assetReferences: LibraryReferenceAnswer }> {
  const assetReferences = await work;
  if (!assetReferences.ok && !warned.has(context)) {
    warned.add(context);
    const { reason, stale, upsert } = assetReferences;
    const why = reason ?? stale?.reason ?? upsert?.reason ?? 'library_asset_reference_failed';
    console.warn(`[libraryAssetReferences.${context}]`, why);
  }
  return { assetReferences };
}
