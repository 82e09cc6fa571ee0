import { useEffect, useRef } from 'react';
import type { ProjectId } from '../../../../shared/ids.ts';
import type { PageBlock } from '../../../../shared/pages/pageBlocks.ts';
import PageEditor from '../editor/PageEditor.tsx';
import styles from './PagePaper.module.css';
import { type PageDocument, pageDocumentOf } from './pageDocument.ts';

export interface PagePaperProps {
  title: string;
  blocks: readonly PageBlock[];
  boardId: ProjectId;
  onDocument: (document: Promise<PageDocument>) => void;
}

/** Renders the page for printing outside the visible area, and calls `onDocument` once. */
export default function PagePaper({ title, blocks, boardId, onDocument }: PagePaperProps) {
  const surface = useRef<HTMLDivElement>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: runs once, because each page is exported once
  useEffect(() => {
    if (surface.current) onDocument(pageDocumentOf(surface.current, title));
  }, []);
  return (
    <div className={styles.away} aria-hidden inert>
      <div ref={surface} data-theme="light">
        <PageEditor
          blocks={blocks}
          editable={false}
          theme="light"
          boardId={boardId}
          onChange={() => {}}
          onReady={() => {}}
        />
      </div>
    </div>
  );
}
