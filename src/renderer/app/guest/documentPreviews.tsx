/** Shows guests what members see on the cards of documents. Guests can't open the documents. */

import { createContext, useContext, useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { StoreApi } from 'zustand';
import { isSameValue } from '../../../shared/board/content/plainValues.ts';
import { GUEST_ROUTES, type GuestPreview } from '../../../shared/board/guestPage.ts';
import { messageOf } from '../../../shared/errors/codedError.ts';
import { cleanJson } from '../../../shared/records/cleanText.ts';
import { textOf } from '../../../shared/records/looseValues.ts';
import { memberOf } from '../../../shared/records/memberOf.ts';
import { ownTitle } from '../../../shared/records/untitled.ts';
import type { BoardFeature } from '../../board/features.ts';
import { cardView } from '../../board/nodes/card/CardNode.tsx';
import type { NodeViewProps } from '../../board/nodes/nodeView.ts';
import { OfficeCard } from '../../documents/office/board/OfficeCard.tsx';
import { PageCard, PageLines } from '../../documents/pages/card/PageCard.tsx';
import { SheetCard, SheetCells } from '../../documents/sheets/card/SheetCard.tsx';
import { SlideCard } from '../../documents/slides/board/SlideCard.tsx';
import type { GuestConnectionState } from './guestConnection.ts';

/** The server reports changes, but a request after that can fail. */
const REFRESH_INTERVAL_MS = 60_000;
/** A new card can arrive seconds before its document, so a missing document is requested again after these delays. */
const ARRIVAL_DELAYS_MS = [1_000, 2_000, 4_000, 8_000, 15_000] as const;
const SLIDE_WIDTH = 960;
/** The longest side of images on slides. A smaller copy would be cropped, because slides place images by their pixels. */
const SLIDE_IMAGE_SIZE = 4096;

type PreviewOf<Kind extends GuestPreview['kind']> = GuestPreview & { kind: Kind };

interface PreviewAccess {
  /** The server requires it with every request. */
  ticket: string;
  /** Tells which documents have changed. */
  changes: Pick<StoreApi<Pick<GuestConnectionState, 'changedDocuments'>>, 'subscribe'>;
}

export const PreviewContext = createContext<PreviewAccess | null>(null);

export const PREVIEW_TEXTS = ['pages', 'sheets', 'markup', 'officeFiles'] as const;

export const previewViews: NonNullable<BoardFeature['nodeViews']> = {
  noteNode: { ...cardView, View: PagePreview },
  sheetNode: { ...cardView, View: SheetPreview },
  slideDocumentNode: { ...cardView, View: SlidesPreview },
  officeFileNode: { ...cardView, View: OfficePreview },
};

function PagePreview({ node: { data } }: NodeViewProps) {
  const { t } = useTranslation(['pages', 'guest']);
  const { preview, isMissing } = usePreview('page', textOf(data.pageId));
  const missing = [{ kind: 'text', words: t('guest:noPreview') }] as const;
  return (
    <PageCard icon={preview?.icon} title={givenTitle(data.title) ?? t('untitled')}>
      <PageLines lines={isMissing ? missing : (preview?.lines ?? null)} />
    </PageCard>
  );
}

function SheetPreview({ node: { data } }: NodeViewProps) {
  const { t } = useTranslation(['sheets', 'guest']);
  const { preview, isMissing } = usePreview('sheet', textOf(data.sheetId));
  return (
    <SheetCard title={givenTitle(data.title) ?? t('untitled')}>
      {isMissing ? <p>{t('guest:noPreview')}</p> : <SheetCells rows={preview?.rows ?? null} />}
    </SheetCard>
  );
}

function SlidesPreview({ node: { data } }: NodeViewProps) {
  const { t } = useTranslation(['markup', 'guest']);
  const documentId = textOf(data.documentId);
  const { ticket } = usePreviewAccess();
  const { preview, isMissing } = usePreview('slides', documentId);
  const [image, setImage] = useState<string | null>(null);
  useEffect(() => {
    if (!preview) return;
    let isShown = true;
    drawSlide(preview, documentId, ticket).then((drawn) => isShown && setImage(drawn), reportFailure);
    return () => {
      isShown = false;
    };
  }, [preview, documentId, ticket]);
  return (
    <SlideCard
      title={givenTitle(data.title) ?? t('untitled')}
      detail={isMissing ? t('guest:noPreview') : preview && t('documents.pages', { count: preview.pageCount })}
      preview={image}
    />
  );
}

function OfficePreview(props: NodeViewProps) {
  const { t } = useTranslation('officeFiles');
  const { data } = props.node;
  const { preview } = usePreview('office', textOf(data.officeFileId));
  if (!preview) return <cardView.View {...props} />;
  const { fileKind, image } = preview;
  const kind = image && t(`kinds.${fileKind}`); // Without an image, the card shows the kind in its place.
  return <OfficeCard kind={fileKind} title={textOf(data.title)} detail={kind} picture={image} />;
}

function usePreviewAccess(): PreviewAccess {
  const access = useContext(PreviewContext);
  if (!access) throw new Error('There is no board of a guest around this card.');
  return access;
}

/**
 * The preview is null until it is loaded. It is missing if the document was deleted or belongs to another project, and
 * for links from earlier versions, which show only titles.
 */
function usePreview<Kind extends GuestPreview['kind']>(
  kind: Kind,
  documentId: string,
): { preview: PreviewOf<Kind> | null; isMissing: boolean } {
  const { ticket, changes } = usePreviewAccess();
  const [preview, setPreview] = useState<GuestPreview | 'missing' | null>(null);
  useEffect(() => {
    let isShown = true;
    let retrying: ReturnType<typeof setTimeout> | undefined;
    let [requests, answered] = [0, 0];
    async function load([delay, ...delays]: readonly number[]): Promise<void> {
      requests += 1;
      const own = requests;
      const response = await request(GUEST_ROUTES.previews + encodeURIComponent(documentId), ticket);
      const loaded = response.ok ? cleanJson((await response.json()) as GuestPreview) : null;
      // A slow answer must not replace a newer one, because it can contain what the studio has hidden since.
      if (!isShown || own < answered || (!loaded && response.status !== 404)) return;
      answered = own;
      if (!loaded && delay) retrying = setTimeout(follow, delay, delays);
      // Keep the same object if nothing has changed, because drawing slides again is slow.
      else setPreview((shown) => (loaded && isSameValue(shown, loaded) ? shown : (loaded ?? 'missing')));
    }
    const follow = (delays: readonly number[]) => {
      if (documentId && !document.hidden) load(delays).catch(reportFailure);
    };
    const refresh = () => follow([]);
    follow(ARRIVAL_DELAYS_MS);
    // A client may look at the board while the designer edits one of its documents.
    const stopFollowing = changes.subscribe(({ changedDocuments }, before) => {
      if (changedDocuments !== before.changedDocuments && changedDocuments.includes(documentId)) refresh();
    });
    const refreshing = setInterval(refresh, REFRESH_INTERVAL_MS);
    document.addEventListener('visibilitychange', refresh);
    return () => {
      isShown = false;
      stopFollowing();
      clearInterval(refreshing);
      clearTimeout(retrying);
      document.removeEventListener('visibilitychange', refresh);
    };
  }, [documentId, ticket, changes]);
  const isMissing = preview === 'missing';
  return { preview: !isMissing && preview?.kind === kind ? (preview as PreviewOf<Kind>) : null, isMissing };
}

async function drawSlide({ page, images }: PreviewOf<'slides'>, documentId: string, ticket: string) {
  if (!page) return null;
  // Boards without slides don't need this code, which is larger than the rest of the page.
  const { drawPage } = await import('../../documents/slides/canvas/pageObjects.ts');
  const query = new URLSearchParams({ size: String(SLIDE_IMAGE_SIZE), document: documentId });
  const addresses: string[] = [];
  try {
    return await drawPage(page, SLIDE_WIDTH, async (mediaId) => {
      const response = await request(`${GUEST_ROUTES.pictures}${memberOf(images, mediaId)}?${query}`, ticket);
      if (!response.ok) return null;
      const address = URL.createObjectURL(await response.blob());
      addresses.push(address);
      return address;
    });
  } finally {
    for (const address of addresses) URL.revokeObjectURL(address);
  }
}

const request = (path: string, ticket: string) => fetch(path, { headers: { authorization: `Bearer ${ticket}` } });

function givenTitle(title: unknown): string | null {
  return ownTitle(textOf(title)) || null;
}

function reportFailure(error: unknown): void {
  console.warn('[guest] a preview could not be shown:', messageOf(error));
}
