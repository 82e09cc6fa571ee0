import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { EstimateDocument, EstimateItem } from '../../../../../../shared/pages/pageEstimateContract.ts';
import { VatQuestion } from './AmountQuestions.tsx';
import { PasteForm } from './PasteForm.tsx';
import { changeVat, insertItems, listNames, listSameItems, type VatChange } from './pasteRows.ts';
import { useExistingRows } from './useExistingRows.ts';

export interface PasteEstimateDialogProps {
  /** The current estimate. A colleague can edit it while the dialog is open. */
  data: EstimateDocument;
  copiedItems: readonly EstimateItem[];
  /** Whether the copied estimate adds VAT to its prices. Null if this isn't known. */
  hasCopiedVat: boolean | null;
  /** What was copied together with the estimate. */
  besideEstimate: readonly string[];
  /** The row where the user has pasted. */
  row: number;
  /** `nextField` is where the user continues. */
  onPaste: (data: EstimateDocument, nextField: string) => void;
  onClose: () => void;
}

/** Asks about the VAT of items from another estimate if it is treated differently, and says what isn't pasted. The items are exact. */
export function PasteEstimateDialog({
  data,
  copiedItems,
  hasCopiedVat,
  besideEstimate,
  row,
  onPaste,
  onClose,
}: PasteEstimateDialogProps) {
  const { t } = useTranslation('estimate');
  const existing = useExistingRows(data, row);
  const [chosenVat, setChosenVat] = useState<VatChange | null>(null);
  const asksVat = data.vat !== hasCopiedVat || (!data.vat && existing.hasOthers());
  const vatChange = asksVat ? chosenVat : 'none';
  const items = changeVat(copiedItems, vatChange ?? 'none', t('rounding'));
  const result = insertItems(data, existing.start, items);
  const sameItems = listSameItems(data.items, copiedItems);
  return (
    <PasteForm
      width={640}
      items={items.slice(0, items.length - result.skippedRows)}
      addsVat={data.vat}
      warnings={[
        sameItems.length > 0 && t('paste.sameItems', { names: listNames(sameItems) }),
        // Prices to which the copied estimate adds VAT don't include it.
        hasCopiedVat === true && vatChange === 'remove' && t('paste.vat.contradicts'),
        besideEstimate.length > 0 && t('paste.besideEstimate', { names: listNames(besideEstimate) }),
      ]}
      result={result}
      isUnanswered={vatChange === null}
      onSubmit={() => onPaste(result.data, result.nextField)}
      onClose={onClose}
    >
      {(hasError) =>
        asksVat && (
          <VatQuestion
            vatRemarks={hasCopiedVat ? [t('vat')] : []}
            addsVat={data.vat}
            vatChange={vatChange}
            onVat={setChosenVat}
            hasError={hasError}
          />
        )
      }
    </PasteForm>
  );
}
