/*
 * Lays out a whole estimate: number and dates, both parties, the total, the items and the notes.
 * All parts get the same model, read its data and totals, and pass it on to the Fields. If the
 * model isn't live, empty parts such as missing dates or notes are left out, and so are the
 * controls. The totals appear once, either in a list below the table or, for copies, as rows
 * inside it. While the sheet is live, a mousedown listener on the frame controls where clicks put
 * the focus, which the buttons of the table and the seal rely on.
 */
import { Stamp, X } from 'lucide-react';
import { type ChangeEvent, type ReactNode, type RefObject, useEffect } from 'react';
import { useTranslation } from 'react-i18next';
import { formatEstimateWon } from '../../../../../shared/pages/estimateTexts.ts';
import type { PageEstimateDesign } from '../../../../../shared/pages/pageEstimateContract.ts';
import { addToast } from '../../../../ui/index.ts';
import type { EstimateSheetModel } from './EstimateBlock.tsx';
import { EstimateFieldPair, Field } from './EstimateFieldInput.tsx';
import { EstimateItems } from './EstimateItems.tsx';
import styles from './EstimateSheet.module.css';
import { totalInWords } from './fieldText.ts';
import { sealFromFile } from './sealPicture.ts';

export interface EstimateSheetProps {
  design: PageEstimateDesign;
  model: EstimateSheetModel;
  /**
   * Comes from the caller, who can then reach the outer element, too. Without it, the mousedown
   * listener is not added.
   */
  frame?: RefObject<HTMLDivElement | null>;
  /** Adds the totals to the table, so that other programs show them below the amounts. */
  isCopy?: boolean;
  /** The toolbar above the sheet. */
  children?: ReactNode;
}

/** A price estimate, as it is printed. */
export function EstimateSheet({ design, model, frame, isCopy, children }: EstimateSheetProps) {
  const { t } = useTranslation('estimate');
  const { data, totals, live } = model;
  // With VAT there are three rows. Without it, the total is the only one, and a subtotal would add
  // nothing.
  const keys = data.vat ? (['subtotal', 'vat', 'total'] as const) : (['total'] as const);
  // The labels are also the React keys of the rows, here and in the table, so their translations
  // must differ from each other.
  const sums = keys.map((key) => ({ label: t(key), amount: formatEstimateWon(totals[key]) }));
  // Boards and slides only take over the table, and the client would expect a total that includes VAT.
  const copiedSums = data.vat ? sums : sums.map((sum) => ({ ...sum, label: `${sum.label} (${t('withoutVat')})` }));
  // False in all designs but the form, so the words are skipped there. They are made from the same
  // total as the figure beside them.
  const inWords = design === 'form' && totalInWords(totals.total);
  // A native listener on the frame runs before those of the elements around it. React handles its
  // events further up, so an onMouseDown property would come after any listener in between.
  useEffect(() => {
    // The element is kept in a variable because the ref can already be null when the cleanup runs.
    const current = frame?.current;
    if (!live || !current) return;
    current.addEventListener('mousedown', keepInPlace);
    return () => current.removeEventListener('mousedown', keepInPlace);
  }, [live, frame]);
  // The surrounding editor must not treat the content as its own text, hence contentEditable. The
  // tabIndex of -1 lets keepInPlace focus the frame, but keeps it out of the Tab order.
  return (
    <div
      ref={frame}
      className={`page-estimate ${styles.frame}`}
      contentEditable={false}
      tabIndex={live ? -1 : undefined}
    >
      {children}
      <article className={styles.sheet} data-design={design}>
        <header className={styles.header}>
          <h2>{t('title')}</h2>
          <dl>
            <Line label={t('number')} show={live || data.number !== ''}>
              <Field model={model} name="number" label={t('number')} />
            </Line>
            <Line label={t('issuedOn')} show={live || data.issuedOn !== ''}>
              <Field model={model} name="issuedOn" label={t('issuedOn')} />
            </Line>
            <Line label={t('validUntil')} show={live || data.validUntil !== ''}>
              <Field model={model} name="validUntil" label={t('validUntil')} />
            </Line>
          </dl>
        </header>
        <div className={styles.parties}>
          <Recipient model={model} />
          <Supplier model={model} />
        </div>
        <p className={styles.sum}>
          {/* The spaces are for copied text. The flexbox doesn't show them. */}
          <span>{t('sum')}</span>{' '}
          {inWords && (
            <>
              <em>{inWords}</em>{' '}
            </>
          )}
          <strong>{formatEstimateWon(totals.total)}</strong> <small>{t(data.vat ? 'withVat' : 'withoutVat')}</small>
        </p>
        <EstimateItems model={model} design={design} sums={isCopy ? copiedSums : []} />
        {!isCopy && (
          <dl className={styles.totals}>
            {sums.map(({ label, amount }) => (
              <Line key={label} label={label}>
                {amount}
              </Line>
            ))}
          </dl>
        )}
        {(live || data.notes) && (
          <section className={styles.notes}>
            <h3>{t('notes')}</h3>
            <Field model={model} name="notes" label={t('notesHint')} multiline />
          </section>
        )}
      </article>
    </div>
  );
}

/**
 * Prevents the default action of clicks outside text fields. The editor would otherwise select the whole block and
 * scroll, so that the button moves away from the pointer.
 */
function keepInPlace(event: MouseEvent): void {
  const target = event.target as Element;
  // Text fields need the default action, which focuses them and places the cursor.
  if (target.closest('input, textarea')) return;
  // This stops the change of focus, but not the click that follows. Buttons and labels therefore
  // still work, while the focus stays in the field that was edited.
  event.preventDefault();
  // After a click on a total, for example, the next keys would change the field that was edited before.
  if (!target.closest('button, label')) (event.currentTarget as HTMLElement).focus({ preventScroll: true });
}

/**
 * A term and its value. Callers hide a line if its value is empty and can't be filled in, while
 * the totals use the default and are always shown.
 */
function Line({ label, show = true, children }: { label: string; show?: boolean; children: ReactNode }) {
  if (!show) return null;
  return (
    <div className={styles.line}>
      <dt>{label}</dt>
      <dd>{children}</dd>
    </div>
  );
}

function Recipient({ model }: { model: EstimateSheetModel }) {
  const { t } = useTranslation('estimate');
  // One name gives both the path in the model and the key of the label: ceo becomes recipient.ceo
  // and party.ceo. The cast only satisfies the types of the translation keys, so the compiler
  // doesn't notice a misspelled name.
  const field = (name: string) => ({ name: `recipient.${name}`, label: t(`party.${name as 'name'}`) });
  return (
    <section aria-label={t('recipient')} className={styles.party}>
      <h3>{t('recipient')}</h3>
      <p className={styles.partyName}>
        <Field model={model} {...field('name')} />
        {(model.live || model.data.recipient.name) && <span>{t('addressee', { name: '' })}</span>}
      </p>
      <p>
        <EstimateFieldPair model={model} first={field('ceo')} second={field('regNo')} />
      </p>
      <p>
        <Field model={model} {...field('address')} />
      </p>
    </section>
  );
}

/**
 * Built like the recipient, with additional contact and business details and the seal.
 */
function Supplier({ model }: { model: EstimateSheetModel }) {
  const { t } = useTranslation('estimate');
  const field = (name: string) => ({ name: `supplier.${name}`, label: t(`party.${name as 'name'}`) });
  return (
    <section aria-label={t('supplier')} className={styles.party}>
      <h3>{t('supplier')}</h3>
      <p className={styles.partyName}>
        <Field model={model} {...field('name')} />
      </p>
      <p>
        <EstimateFieldPair model={model} first={field('ceo')} second={field('regNo')} />
      </p>
      <p>
        <Field model={model} {...field('address')} />
      </p>
      <p>
        <EstimateFieldPair model={model} first={field('phone')} second={field('email')} />
      </p>
      <p>
        <EstimateFieldPair model={model} first={field('bizType')} second={field('bizItem')} />
      </p>
      <Seal model={model} />
    </section>
  );
}

/**
 * Shows the seal, which can be chosen and removed only while the sheet is live. Otherwise it is a
 * plain picture, or nothing if there is none.
 */
function Seal({ model }: { model: EstimateSheetModel }) {
  const { t } = useTranslation('estimate');
  const { data, live, fillIn, focusField } = model;
  const picture = data.seal && <img src={data.seal} alt={t('seal')} data-seal />;
  if (!live) return picture && <span className={styles.seal}>{picture}</span>;
  async function choose({ target }: ChangeEvent<HTMLInputElement>): Promise<void> {
    // Without a chosen file, the variable is undefined, and neither the seal nor a message
    // follows.
    const [file] = target.files ?? [];
    // Choosing the same file again would otherwise cause no change event. The file must be taken
    // out first, because this also empties the list.
    target.value = '';
    // A result that is empty although there was a file means that the picture couldn't be used.
    // The old seal then stays, and the user gets a warning.
    const seal = file && (await sealFromFile(file));
    if (seal) fillIn({ seal });
    else if (file) addToast({ type: 'warning', message: t('sealUnreadable') });
  }
  // The label contains the file input, so a click on the picture or the stamp opens the file
  // dialog. The remove button is outside the label, or it would open the dialog as well.
  return (
    <div className={styles.sealField}>
      <label className={styles.seal} title={t('sealChoose')}>
        {picture || <Stamp size={20} strokeWidth={1.4} aria-hidden />}
        <input type="file" accept="image/png,image/jpeg,image/webp" aria-label={t('sealChoose')} onChange={choose} />
      </label>
      {picture && (
        <button
          type="button"
          className={styles.removeSeal}
          title={t('sealRemove')}
          aria-label={t('sealRemove')}
          onClick={() => {
            fillIn({ seal: '' });
            focusField('supplier.name'); // The button disappears, and Ctrl+Z needs the focus in the estimate.
          }}
        >
          <X size={12} strokeWidth={1.8} aria-hidden />
        </button>
      )}
    </div>
  );
}
