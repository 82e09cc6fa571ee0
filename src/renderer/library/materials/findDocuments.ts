/** Finds documents of all projects by their title, for the search field of the top bar. */

import { matchesQuery } from '../../../shared/records/matchesQuery.ts';
import { i18n } from '../../locales/index.ts';
import type { SearchHit } from '../../platform/search/search.ts';
import { readSpaces } from '../files/readSpaces.ts';
import { DOCUMENT_ICONS, titleOf, typeOf } from './documentLook.ts';
import type { MaterialRow } from './documentRows.ts';
import { openDocument } from './newDocuments.ts';
import { readDocuments } from './readDocuments.ts';

/** Every letter in the search field starts a search, but the list is read only once in this time. */
const KEEP_MS = 15_000;

let latest: { rows: Promise<MaterialRow[]>; expiresAt: number } | null = null;

export async function findDocuments(query: string): Promise<SearchHit[]> {
  await i18n.loadNamespaces(['fileLibrary', 'officeFiles']);
  const rows = await latestRows();
  return rows
    .filter((row) => matchesQuery(titleOf(row), query))
    .sort((a, b) => b.at - a.at)
    .map((row) => ({
      id: row.id,
      title: titleOf(row),
      detail: `${typeOf(row)} · ${row.boardName}`,
      icon: DOCUMENT_ICONS[row.kind],
      open: () => openDocument(row),
    }));
}

function latestRows(): Promise<MaterialRow[]> {
  if (latest && Date.now() < latest.expiresAt) return latest.rows;
  const reading = { rows: readAllSpaces(), expiresAt: Number.POSITIVE_INFINITY };
  latest = reading;
  reading.rows.then(
    () => {
      reading.expiresAt = Date.now() + KEEP_MS;
    },
    () => {
      reading.expiresAt = 0;
    },
  );
  return reading.rows;
}

/** A space that can't be read leaves the others their documents. */
async function readAllSpaces(): Promise<MaterialRow[]> {
  const answers = await Promise.allSettled((await readSpaces()).map(readDocuments));
  const failure = answers.find((answer) => answer.status === 'rejected');
  const read = answers.flatMap((answer) => (answer.status === 'fulfilled' ? [answer.value] : []));
  if (failure && read.length === 0) throw failure.reason;
  return read.flatMap(({ rows }) => rows);
}
