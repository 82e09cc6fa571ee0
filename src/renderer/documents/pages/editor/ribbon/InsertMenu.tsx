import { useBlockNoteEditor } from '@blocknote/react';
import { Plus } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { readBusinessProfile } from '../estimate/businessProfile.ts';
import { MenuItem, ToolbarMenu } from '../layout/ToolbarMenu.tsx';
import type { PageEditorCore } from '../pageSchema.tsx';
import { insertItems } from '../slashMenu.tsx';

export function InsertMenu() {
  const { t } = useTranslation('pages');
  const editor = useBlockNoteEditor() as unknown as PageEditorCore;
  return (
    <ToolbarMenu
      label={t('ribbon.insert')}
      icon={<Plus size={16} strokeWidth={1.6} />}
      onOpen={() => void readBusinessProfile()}
    >
      {insertItems(editor).map(({ title, icon, onItemClick }) => (
        <MenuItem key={title} icon={icon} onPress={onItemClick}>
          {title}
        </MenuItem>
      ))}
    </ToolbarMenu>
  );
}
