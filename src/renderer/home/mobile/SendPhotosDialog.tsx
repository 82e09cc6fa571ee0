/*
 * Shows the projects that can take the chosen files as a menu, and sends the files to the one that
 * is pressed. The list comes live from the projects store and is narrowed twice: to projects that
 * the user can edit and, if every file is a video, to those that accept videos. If nothing is
 * left, the result of the first step decides which message explains the empty dialog.
 */
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import { canEditProjectItems } from '../../project/access/editRights.ts';
import { projectLabel } from '../../project/access/ownerLabel.ts';
import { projects } from '../../project/index.ts';
import { isVideoFile } from '../../project/photos/phoneVideos.ts';
import { listProjects, type ProjectItem } from '../../project/projectItems.ts';
import { resolveBoardThumbnailAssetId } from '../../project/records/boardRecord.ts';
import { Dialog, Message, moveFocusWithArrows } from '../../ui/index.ts';
import { ProjectPicture } from '../ProjectPicture.tsx';
import { sendPhotosToProject, takesVideos } from './photoCommands.ts';
import styles from './SendPhotosDialog.module.css';

/** Asks to which project the selected photos and videos should be sent. */
export function SendPhotosDialog({ files, onClose }: { files: readonly File[]; onClose: () => void }) {
  const { t, i18n } = useTranslation(['phone', 'common', 'tools']);
  const folders = useStore(projects.store, (state) => state.projects);
  const listed = listProjects(folders, { place: { kind: 'all' }, order: 'edited', language: i18n.language });
  // Somebody may edit a project while the user is choosing. It must not move up under the finger.
  const [firstOrder] = useState(() => new Map(listed.map(({ board }, position) => [board.id, position])));
  // A project that was not there when the dialog opened gets the size of the map and goes to the
  // end. With three projects at first, these hold 0 to 2 and a new one gets 3.
  const positionOf = ({ board }: ProjectItem) => firstOrder.get(board.id) ?? firstOrder.size;
  const editable = listed.filter(({ board, folder }) => canEditProjectItems({ board, project: folder }));
  // If there is at least one photo among the files, projects without videos stay in the list,
  // because they can still take the photos. The sort works on the new array from filter, so it
  // does not reorder the listed projects.
  const items = editable
    .filter(({ board }) => !files.every(isVideoFile) || takesVideos(board.id))
    .sort((a, b) => positionOf(a) - positionOf(b));
  return (
    <Dialog
      open
      onClose={onClose}
      title={t(`${files.some(isVideoFile) ? 'files' : 'photos'}.sendCount`, { count: files.length })}
    >
      {items.length > 0 ? (
        <>
          <p>{t('photos.where')}</p>
          <div
            className={styles.projects}
            role="menu"
            aria-label={t('photos.where')}
            onKeyDown={(event) => moveFocusWithArrows(event, 'menuitem')}
          >
            {items.map(({ board, folder }) => (
              <button
                key={board.id}
                type="button"
                role="menuitem"
                data-name={board.name}
                onClick={() => {
                  // Not awaited, so the dialog closes at once. The progress and the result appear
                  // in toasts.
                  void sendPhotosToProject(board.id, files);
                  onClose();
                }}
              >
                <span className={styles.picture}>
                  <ProjectPicture seed={board.id} assetId={resolveBoardThumbnailAssetId(board)} boardId={board.id} />
                </span>
                <span className={styles.name}>{projectLabel({ board, folder })}</span>
              </button>
            ))}
          </div>
        </>
      ) : (
        <Message title={t(editable.length > 0 ? 'photos.videosElsewhere' : 'photos.noProject')} />
      )}
    </Dialog>
  );
}
