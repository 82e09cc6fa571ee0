import { useEffect, useRef, useState } from 'react';
import { codeOf } from '../../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../../shared/ids.ts';
import { nameWithoutExtension } from '../../../../shared/records/texts.ts';
import { i18n, type TextKey, textOf } from '../../../locales/index.ts';
import { holdWindowDuring } from '../../../platform/closing/holdWindowDuring.ts';
import { describeSlideError } from '../errorTexts.ts';
import type { SlideSession } from '../session/slideSession.ts';
import type { DeckImport } from './importDeck.ts';
import { isEditableDeck } from './isDeck.ts';
import { readDeck } from './readDeck.ts';

export interface DeckProgress {
  name: string;
  step: 'reading' | 'adding';
  done: number;
  total: number;
}

export interface DeckFailure {
  name: string;
  reason: string;
}

export type DeckImportState =
  | { status: 'idle' }
  | { status: 'working'; progress: DeckProgress }
  | { status: 'done'; made: readonly DeckImport[]; failed: readonly DeckFailure[] };

export interface DeckPlace {
  boardId: ProjectId;
  /** The open slides to which the pages are added. Without it, new slides are created for each presentation. */
  session?: SlideSession | undefined;
}

/** Imports presentations one after another. */
export function useDeckImport({ boardId, session }: DeckPlace, onMade: (made: DeckImport) => void) {
  const [state, setState] = useState<DeckImportState>({ status: 'idle' });
  const abort = useRef<AbortController | null>(null);
  useEffect(() => () => abort.current?.abort(), []);

  async function importFile(file: File, signal: AbortSignal): Promise<DeckImport> {
    const name = nameWithoutExtension(file.name) || i18n.t('markup:documents.untitled');
    const runOf = (step: DeckProgress['step']) => ({
      signal,
      onProgress(done: number, total: number) {
        if (!signal.aborted) setState({ status: 'working', progress: { name, step, done, total } });
      },
    });
    setState({ status: 'working', progress: { name, step: 'reading', done: 0, total: 0 } });
    if (!isEditableDeck(file)) {
      const { importOldDeck } = await import('./importOldDeck.ts');
      return importOldDeck(file, { boardId, title: name, session: session ?? null }, runOf('adding'));
    }
    const deck = await readDeck(file, runOf('reading'));
    // Loaded on demand, because it needs the large canvas library to draw a preview.
    const { importDeck, importDeckIntoSlides } = await import('./importDeck.ts');
    return session
      ? importDeckIntoSlides(session, name, deck, runOf('adding'))
      : importDeck({ boardId, title: name }, deck, runOf('adding'));
  }

  return {
    state,
    cancel: () => abort.current?.abort(),
    async start(files: readonly File[]): Promise<DeckImportState> {
      abort.current = new AbortController();
      const { signal } = abort.current;
      const made: DeckImport[] = [];
      const failed: DeckFailure[] = [];
      for (const file of files) {
        try {
          const slides = await holdWindowDuring(importFile(file, signal), 'close_import_running');
          made.push(slides);
          onMade(slides);
        } catch (error) {
          if (signal.aborted) break;
          console.warn('[slides] a presentation could not be imported:', error);
          failed.push({ name: file.name, reason: reasonOf(error) });
        }
      }
      const end = { status: 'done', made, failed } as const;
      setState(end);
      return end;
    },
  };
}

function reasonOf(error: unknown): string {
  const key = `slideCards:errors.${codeOf(error)}`;
  return i18n.exists(key) ? textOf(key as TextKey) : describeSlideError(error);
}
