/**
 * Tells the server which stored assets the library still needs. No library depends on it, and this program cannot write
 * such references yet: a failure is logged once, not with every look into the library.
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
