import type { TFunction } from 'i18next';
import { useTranslation } from 'react-i18next';
import { pictureSizeFor } from '../assets/boardAssets.ts';
import { useCanvasState } from '../canvas/CanvasContext.ts';
import { type Brush, drawText } from '../canvas/far/brush.ts';
import type { SceneItem } from '../canvas/scene.ts';
import { cardView } from '../nodes/card/CardNode.tsx';
import type { NodeView, NodeViewProps } from '../nodes/nodeView.ts';
import { AssetImage } from '../nodes/picture/PictureNode.tsx';
import styles from './DocumentCard.module.css';
import { DocumentIcon } from './DocumentIcon.tsx';
import { type DocumentFacts, documentOf, FACTS_HEIGHT, PAGE_MARGIN, sizeText } from './documentNode.ts';
import { openDocument } from './documentViewer.ts';

function DocumentNode(props: NodeViewProps) {
  const { t } = useTranslation('canvas');
  const document = documentOf(props.node);
  if (!document) return <cardView.View {...props} />;
  const { fileName, kind, previewAssetId } = document;
  return (
    <div className={styles.card}>
      <div className={styles.sheet}>
        {previewAssetId ? <Page assetId={previewAssetId} name={fileName} {...props} /> : <DocumentIcon kind={kind} />}
      </div>
      <div className={styles.facts}>
        <span className={styles.name} title={fileName}>
          {fileName}
        </span>
        <span className={styles.details}>{detailsOf(document, t)}</span>
      </div>
    </div>
  );
}

function Page({ assetId, name, size }: { assetId: string; name: string } & NodeViewProps) {
  const longSide = Math.max(size.width, size.height);
  const detail = useCanvasState(({ restZoom }) => pictureSizeFor(longSide * restZoom * devicePixelRatio));
  const fill = { width: '100%', height: '100%' };
  return (
    <div data-page>
      <AssetImage key={assetId} assetId={assetId} detail={detail} style={fill} name={name} />
    </div>
  );
}

export function detailsOf({ kind, pageCount, sizeBytes }: DocumentFacts, t: TFunction<'canvas'>): string {
  const pages = pageCount ? [t('boardDocument.pages', { count: pageCount })] : [];
  return [kind.toUpperCase(), ...pages, sizeText(sizeBytes)].join(' · ');
}

function paint(brush: Brush, item: SceneItem): void {
  const document = documentOf(item.node);
  if (!document) {
    cardView.paint(brush, item);
    return;
  }
  const { surface, colors } = brush;
  const { x, y, width, height } = item;
  const sheetHeight = Math.max(0, height - FACTS_HEIGHT);
  surface.fillStyle = colors.surface;
  surface.fillRect(x, y, width, height);
  surface.fillStyle = colors.raised;
  surface.fillRect(x, y, width, sheetHeight);
  const page = document.previewAssetId && brush.picture(document.previewAssetId);
  if (page) {
    const room = { width: Math.max(1, width - 2 * PAGE_MARGIN), height: Math.max(1, sheetHeight - 2 * PAGE_MARGIN) };
    const scale = Math.min(room.width / page.width, room.height / page.height);
    const [shownWidth, shownHeight] = [page.width * scale, page.height * scale];
    const place = [x + (width - shownWidth) / 2, y + (sheetHeight - shownHeight) / 2] as const;
    surface.drawImage(page, ...place, shownWidth, shownHeight);
  }
  const words = {
    x: x + PAGE_MARGIN,
    y: y + sheetHeight + 10,
    width: Math.max(1, width - 2 * PAGE_MARGIN),
    height: 18,
  };
  drawText(brush, { text: document.fileName, fontSize: 13, color: colors.ink }, words);
}

export const documentView: NodeView = {
  View: DocumentNode,
  paint,
  open: (canvas, { node }) => openDocument(canvas, node),
};
