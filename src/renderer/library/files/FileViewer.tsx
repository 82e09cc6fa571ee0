import { Download, ExternalLink } from 'lucide-react';
import { Suspense, useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import { hasUnstableAppearance } from '../../../shared/assets/imageAppearance.ts';
import type { LibraryView } from '../../../shared/channels/fileLibrary.ts';
import { codeOf } from '../../../shared/errors/codedError.ts';
import { loadOnDemand } from '../../platform/pages/loadOnDemand.tsx';
import { prepareImage } from '../../project/pictures/prepareImage.ts';
import { Button, Dialog, Message, Progress, SkeletonRows } from '../../ui/index.ts';
import styles from './FileViewer.module.css';
import { callFileLibrary, libraryErrorText, libraryScope } from './libraryCalls.ts';
import { closeViewedFile, type ViewedFile, viewedFile } from './openLibraryFile.ts';
import { downloadFiles, openOutside } from './transfers.ts';

const PdfFile = loadOnDemand(async () => ({ default: (await import('./PdfFile.tsx')).PdfFile }));

const LOOK_MS = 250;

/** Rendered once, in the main window. */
export function FileViewer() {
  const file = useStore(viewedFile, (state) => state.file);
  if (!file) return null;
  return (
    <Suspense fallback={null}>
      <OpenFile key={file.id} file={file} />
    </Suspense>
  );
}

function OpenFile({ file }: { file: ViewedFile }) {
  const { t } = useTranslation('fileLibrary');
  const view = useView(file);
  return (
    <Dialog
      open
      onClose={closeViewedFile}
      title={file.name}
      width={1080}
      actions={
        <>
          <Button icon={ExternalLink} onClick={() => void openOutside(file)}>
            {t('openOutside')}
          </Button>
          <Button icon={Download} onClick={() => void downloadFiles([file])}>
            {t('download')}
          </Button>
        </>
      }
    >
      <div className={styles.stage}>
        {view.state === 'loading' && (
          <div className={styles.progress}>
            <Progress
              label={t('viewer.loading')}
              percent={view.sizeBytes ? (100 * view.bytes) / view.sizeBytes : null}
            />
          </div>
        )}
        {view.state === 'failed' && (
          <Message role="alert" title={t('viewer.failed')} detail={libraryErrorText(view.errorCode)} />
        )}
        {view.state === 'ready' && view.url && <Content name={file.name} url={view.url} mime={view.mime ?? ''} />}
      </div>
    </Dialog>
  );
}

function Content({ name, url, mime }: { name: string; url: string; mime: string }) {
  const { t } = useTranslation('fileLibrary');
  // For example, a video in a format that only other programs can play.
  const [hasFailed, setFailed] = useState(false);
  const fail = () => setFailed(true);
  const [kind] = mime.split('/');
  if (hasFailed) return <Message role="alert" title={t('viewer.failed')} />;
  if (kind === 'image') return <Photo name={name} url={url} onError={fail} />;
  // biome-ignore lint/a11y/useMediaCaption: these are the users' own recordings
  if (kind === 'video') return <video className={styles.picture} src={url} controls autoPlay onError={fail} />;
  // biome-ignore lint/a11y/useMediaCaption: these are the users' own recordings
  if (kind === 'audio') return <audio src={url} controls autoPlay onError={fail} />;
  if (kind === 'text') return <TextFile url={url} />;
  return (
    <Suspense fallback={null}>
      <PdfFile url={url} />
    </Suspense>
  );
}

function Photo({ name, url, onError }: { name: string; url: string; onError: () => void }) {
  const [address, setAddress] = useState<string>();
  useEffect(() => {
    let converted: string | null = null;
    let isOver = false;
    void convertedPhoto(url)
      .catch(() => null)
      .then((photo) => {
        if (isOver) return;
        converted = photo && URL.createObjectURL(photo);
        setAddress(converted ?? url);
      });
    return () => {
      isOver = true;
      if (converted) URL.revokeObjectURL(converted);
    };
  }, [url]);
  return address ? <img className={styles.picture} src={address} alt={name} onError={onError} /> : <SkeletonRows />;
}

/** Returns null for photos that look here as they do on boards. For those, only the start of the file is read. */
async function convertedPhoto(url: string): Promise<Blob | null> {
  const isConverted = await hasUnstableAppearance(async (start, end) => {
    const part = await fetch(url, { headers: { Range: `bytes=${start}-${end - 1}` } });
    return new Uint8Array(await part.arrayBuffer());
  });
  return isConverted ? prepareImage(await (await fetch(url)).blob(), 'shrink') : null;
}

function TextFile({ url }: { url: string }) {
  const [text, setText] = useState('');
  useEffect(() => {
    fetch(url)
      .then((response) => response.arrayBuffer())
      .then((bytes) => setText(decodeText(bytes)))
      .catch((error) => console.warn('[file-library] a text could not be read:', error));
  }, [url]);
  return <pre className={styles.text}>{text}</pre>;
}

/** Old Korean programs save text in another encoding than UTF-8. */
function decodeText(bytes: ArrayBuffer): string {
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes);
  } catch {
    return new TextDecoder('euc-kr').decode(bytes);
  }
}

const LOADING: LibraryView = { state: 'loading', bytes: 0, sizeBytes: 0, url: null, mime: null, errorCode: null };

function useView({ boardId, id, name, hasPreview }: ViewedFile): LibraryView {
  const [view, setView] = useState(LOADING);
  useEffect(() => {
    let isOver = false;
    let cancel = () => {};
    async function follow(): Promise<void> {
      const scope = await libraryScope();
      const { viewId } = await callFileLibrary('file-library:view-open', {
        scope,
        boardId,
        id,
        fileName: name,
        fillPreview: hasPreview === false,
      });
      // If the view no longer exists, nothing has to be cancelled.
      cancel = () => void callFileLibrary('file-library:view-cancel', { scope, viewId }).catch(() => {});
      for (let next = LOADING; next.state === 'loading'; ) {
        if (isOver) return cancel();
        next = await callFileLibrary('file-library:view-status', { scope, viewId });
        if (!isOver) setView(next);
        if (next.state === 'loading') await new Promise((resolve) => setTimeout(resolve, LOOK_MS));
      }
      cancel = () => {};
    }
    follow().catch((error) => {
      if (!isOver) setView({ ...LOADING, state: 'failed', errorCode: codeOf(error) });
    });
    return () => {
      isOver = true;
      cancel();
    };
  }, [boardId, id, name, hasPreview]);
  return view;
}
