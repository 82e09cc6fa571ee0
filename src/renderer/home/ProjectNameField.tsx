import { useTranslation } from 'react-i18next';
import type { BoardRecord } from '../../shared/board/records.ts';
import { InlineName } from './InlineName.tsx';
import { renameProject } from './projectCommands.ts';

export function ProjectNameField({ board, onDone }: { board: BoardRecord; onDone: () => void }) {
  const { t } = useTranslation();
  return (
    <InlineName
      name={board.name}
      label={t('boardList.newNameOf', { name: board.name })}
      onDone={(name) => {
        if (name) void renameProject(board.id, name);
        onDone();
      }}
    />
  );
}
