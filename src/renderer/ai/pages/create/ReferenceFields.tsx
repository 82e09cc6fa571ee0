import { ImagePlus, X } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import type { ProjectId } from '../../../../shared/ids.ts';
import { IconButton, TextField } from '../../../ui/index.ts';
import { Thumbnail } from '../../kit/source/PictureGrid.tsx';
import { ReferencePicker } from '../../kit/source/ReferencePicker.tsx';
import { assetsOfBoard } from '../../kit/source/sourceAssets.ts';
import { type CreateReference, MOST_REFERENCES } from '../../tools/create.ts';
import styles from './TextToImagePage.module.css';

interface ReferenceFieldsProps {
  boardId: ProjectId | null;
  references: readonly CreateReference[];
  onChange: (references: CreateReference[]) => void;
}

/** The reference pictures, each with what the model should use it for. */
export function ReferenceFields({ boardId, references, onChange }: ReferenceFieldsProps) {
  const { t } = useTranslation(['textToImage', 'aiTools']);
  return (
    <fieldset className={styles.references}>
      <legend>{t('references')}</legend>
      {references.map((reference) => (
        <div key={reference.assetId} className={styles.reference}>
          <span>
            <Thumbnail assets={assetsOfBoard(reference.boardId ?? boardId)} assetId={reference.assetId} />
          </span>
          <TextField
            aria-label={t('referencePrompt')}
            placeholder={t('referencePrompt')}
            value={reference.refPrompt}
            onChange={(refPrompt) =>
              onChange(references.map((other) => (other === reference ? { ...reference, refPrompt } : other)))
            }
          />
          <IconButton
            icon={X}
            size="sm"
            label={t('removeReference')}
            onClick={() => onChange(references.filter((other) => other !== reference))}
          />
        </div>
      ))}
      {references.length < MOST_REFERENCES && (
        <ReferencePicker
          boardId={boardId}
          onPick={({ assetId, name: label }) =>
            onChange([...references.filter((other) => other.assetId !== assetId), { assetId, label, refPrompt: '' }])
          }
        >
          {(choose) => (
            <button type="button" className={styles.add} onClick={choose}>
              <ImagePlus size={16} strokeWidth={1.6} aria-hidden />
              {t('addReference')}
            </button>
          )}
        </ReferencePicker>
      )}
    </fieldset>
  );
}
