/** What is being shared in the dialog, which every list, menu and bar can open. */

import { create } from 'zustand';
import type { FolderId, ProjectId } from '../../shared/ids.ts';

export type Shareable = { kind: 'project'; boardId: ProjectId } | { kind: 'folder'; projectId: FolderId };

export const useShareDialog = create<{ shown: Shareable | null }>(() => ({ shown: null }));

export function openShareDialog(shown: Shareable): void {
  useShareDialog.setState({ shown });
}

export function closeShareDialog(): void {
  useShareDialog.setState({ shown: null });
}
