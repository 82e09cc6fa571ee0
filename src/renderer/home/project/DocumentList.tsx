/*
 * Renders any kind of document as cards with a shared menu, a rename field and a copy dialog,
 * while the caller supplies the texts, card contents, menu entries and commands. A menu opened on
 * a card stores its document; the caller's menuOf then receives two callbacks that switch this
 * component into renaming or copying. The result comes back through onRename or onCopy. The list
 * never changes rows itself, so the caller has to deliver the updated ones.
 */
import { type ReactNode, useState } from 'react';
import type { ProjectId } from '../../../shared/ids.ts';
import { MAX_DOCUMENT_TITLE_LENGTH } from '../../../shared/limits.ts';
import { CopyItemDialog } from '../../documents/items/CopyItemDialog.tsx';
import type { CopyTarget } from '../../documents/items/itemCopies.ts';
import { EntryBoundary } from '../../platform/errors/ErrorBoundary.tsx';
import { InlineName } from '../../ui/InlineName.tsx';
import { ListState, type MenuAnchor, type MenuGroup, PointMenu } from '../../ui/index.ts';
import { contextMenuHandlers, MoreButton } from '../../ui/rowControls.tsx';
import { DocumentCard, type DocumentCardProps, PageCards, SkeletonPageCards } from '../PageCard.tsx';
import { SectionNote } from '../SectionHome.tsx';

/**
 * The least a document must have to be listed: an id for keys and comparisons, and a time for the
 * card, which may be null. Everything else is read through titleOf and cardOf.
 */
interface Row {
  id: string;
  updatedAt: string | null;
}

export interface DocumentListProps<Document extends Row> {
  boardId: ProjectId;
  rows: readonly Document[];
  status: 'loading' | 'failed' | 'ready';
  onRetry: () => void;
  /**
   * The two functions receive a document's title and return the accessible labels of its menu
   * button and its name field.
   */
  texts: { failed: string; empty: string; menuOf: (name: string) => string; newNameOf: (name: string) => string };
  titleOf: (document: Document) => string;
  /** The link, icon and remark of its card. `children` are shown before the menu button. */
  cardOf: (document: Document) => Pick<DocumentCardProps, 'link' | 'onOpen' | 'icon' | 'remark'> & {
    children?: ReactNode;
  };
  /** `ask` lets the user enter a new name or choose a project. Leave it out if the rows have no menu. */
  menuOf?: ((document: Document, ask: { name: () => void; project: () => void }) => MenuGroup[]) | undefined;
  /**
   * Called only with a name that is not empty and differs from the current title, so the caller
   * need not check again.
   */
  onRename: (document: Document, name: string) => void;
  onCopy: (document: Document, target: CopyTarget) => void;
}

/** Lists the documents of one type in a project, each with a menu. */
export function DocumentList<Document extends Row>(props: DocumentListProps<Document>) {
  const { boardId, rows, status, texts, titleOf, menuOf, onRename } = props;
  // Keeps the document object, not just its id. If the rows are reloaded while the menu is open,
  // its entries still act on the document as it was when the menu opened.
  const [menu, setMenu] = useState<{ document: Document; anchor: MenuAnchor } | null>(null);
  const [renaming, setRenaming] = useState<string | null>(null);
  const [copying, setCopying] = useState<Document | null>(null);

  function nameFieldOf(document: Document) {
    const name = titleOf(document);
    // Closes the field before anything else, so it also disappears when the name is null, empty or
    // unchanged and onRename is not called.
    const onDone = (given: string | null) => {
      setRenaming(null);
      if (given && given !== name) onRename(document, given);
    };
    return (
      <InlineName name={name} maxLength={MAX_DOCUMENT_TITLE_LENGTH} label={texts.newNameOf(name)} onDone={onDone} />
    );
  }

  function groupsOf(document: Document): MenuGroup[] {
    // Renaming needs only the id, because the field is drawn inside the matching card. Copying
    // keeps the whole document, because the dialog stands outside the list and hands it to onCopy
    // later.
    const ask = { name: () => setRenaming(document.id), project: () => setCopying(document) };
    // Without menuOf the cards get neither context menu handlers nor a more button, so the empty
    // list is just a fallback for the type.
    return menuOf?.(document, ask) ?? [];
  }

  return (
    <>
      <ListState
        status={status}
        failure={texts.failed}
        onRetry={props.onRetry}
        skeleton={<SkeletonPageCards />}
        isEmpty={rows.length === 0}
        empty={<SectionNote>{texts.empty}</SectionNote>}
      >
        <PageCards>
          {rows.map((document) => {
            // Takes children out of the card props so that they can be placed before the menu
            // button. Left in the spread, they would be overridden by the nested content and lost.
            const { children, ...card } = props.cardOf(document);
            // Compares ids and not objects, so the card stays marked as open after a reload has
            // replaced its row.
            const isMenuOpen = menu?.document.id === document.id;
            const open = (anchor: MenuAnchor) => setMenu({ document, anchor });
            return (
              <EntryBoundary key={document.id} name={titleOf(document)}>
                <DocumentCard
                  title={titleOf(document)}
                  updatedAt={document.updatedAt}
                  nameField={renaming === document.id && nameFieldOf(document)}
                  data-menu={isMenuOpen || undefined}
                  {...card}
                  {...(menuOf && contextMenuHandlers(open))}
                >
                  {children}
                  {menuOf && (
                    <MoreButton
                      label={texts.menuOf(titleOf(document))}
                      isOpen={isMenuOpen}
                      onOpen={open}
                      onClose={() => setMenu(null)}
                    />
                  )}
                </DocumentCard>
              </EntryBoundary>
            );
          })}
        </PageCards>
      </ListState>
      <PointMenu
        anchor={menu?.anchor ?? null}
        groups={() => (menu ? groupsOf(menu.document) : [])}
        onClose={() => setMenu(null)}
      />
      {copying && (
        <CopyItemDialog
          boardId={boardId}
          onChoose={(target) => props.onCopy(copying, target)}
          onClose={() => setCopying(null)}
        />
      )}
    </>
  );
}
