import { useTranslation } from 'react-i18next';
import type { BoardRecord } from '../../shared/board/records.ts';
import { renameProject } from '../project/commands/projectCommands.ts';
import { InlineName, type InlineNameProps } from '../ui/InlineName.tsx';

interface ProjectNameFieldProps extends Pick<InlineNameProps, 'returnTo'> {
  board: BoardRecord;
  onDone: () => void;
}

export function ProjectNameField({ board, onDone, ...field }: ProjectNameFieldProps) {
  const { t } = useTranslation();
  return (
    <InlineName
      {...field}
      name={board.name}
      label={t('boardList.newNameOf', { name: board.name })}
      onDone={(name) => {
        if (name) void renameProject(board.id, name);
        onDone();
      }}
    />
  );
}
