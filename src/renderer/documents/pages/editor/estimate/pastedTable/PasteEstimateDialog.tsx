import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { EstimateDocument, EstimateItem } from '../../../../../../shared/pages/pageEstimateContract.ts';
import { VatQuestion } from './AmountQuestions.tsx';
import { ExistingItems } from './ExistingItems.tsx';
import { PasteForm } from './PasteForm.tsx';
import { changeVat, findReplaceable, insertItems, type VatChange } from './pasteRows.ts';
import { useExistingRows } from './useExistingRows.ts';

export interface PasteEstimateDialogProps {
  /** The current estimate. A colleague can edit it while the dialog is open. */
  data: EstimateDocument;
  copiedItems: readonly EstimateItem[];
  /** Whether the copied estimate adds VAT to its prices. */
  hasCopiedVat: boolean;
  /** The row where the user has pasted. */
  row: number;
  /** `nextField` is where the user continues. */
  onPaste: (data: EstimateDocument, nextField: string) => void;
  onClose: () => void;
}

/** Asks what the items of another estimate replace, and about their VAT if it is treated differently. They are exact otherwise. */
export function PasteEstimateDialog({
  data,
  copiedItems,
  hasCopiedVat,
  row,
  onPaste,
  onClose,
}: PasteEstimateDialogProps) {
  const { t } = useTranslation('estimate');
  const existing = useExistingRows(data, row);
  const [chosenVat, setChosenVat] = useState<VatChange | null>(null);
  const replaceable = existing.withTicks(
    findReplaceable(data.items, existing.isOnItem ? existing.start : null, copiedItems),
  );
  const removed = replaceable.filter(({ isTicked }) => existing.isReplaced && isTicked).map((other) => other.row);
  const asksVat = data.vat !== hasCopiedVat || (!data.vat && existing.hasOthers(removed));
  const vatChange = asksVat ? chosenVat : 'none';
  const items = changeVat(copiedItems, vatChange ?? 'none', t('rounding'));
  const result = insertItems(data, existing.start, items, removed);
  return (
    <PasteForm
      width={640}
      items={items.slice(0, items.length - result.skippedRows)}
      addsVat={data.vat}
      result={result}
      isUnanswered={vatChange === null || existing.isUnanswered(replaceable)}
      onSubmit={() => onPaste(result.data, result.nextField)}
      onClose={onClose}
    >
      {(hasError) => (
        <>
          <ExistingItems rows={replaceable} answer={existing} hasError={hasError} />
          {asksVat && (
            <VatQuestion
              vatRemarks={[t(hasCopiedVat ? 'vat' : 'withoutVat')]}
              addsVat={data.vat}
              vatChange={vatChange}
              onVat={setChosenVat}
              hasError={hasError}
            />
          )}
        </>
      )}
    </PasteForm>
  );
}
