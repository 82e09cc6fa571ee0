import { Ellipsis, Plus, Stamp } from 'lucide-react';
import { type ChangeEvent, type ReactNode, useEffect, useRef } from 'react';
import { useTranslation } from 'react-i18next';
import { isEstimateTitleRow, numberEstimateRows } from '../../../../../shared/pages/estimateAmounts.ts';
import { formatEstimateKrw, koreanWonWords } from '../../../../../shared/pages/estimateTexts.ts';
import {
  createEmptyEstimateItem,
  ESTIMATE_FORM_MIN_ROWS,
  ESTIMATE_ITEM_MAX,
  type EstimateItem,
  type PageEstimateDesign,
} from '../../../../../shared/pages/pageEstimateContract.ts';
import { ActionMenu, addToast } from '../../../../ui/index.ts';
import type { EstimateCell, EstimateSheetModel } from './EstimateBlock.tsx';
import { EstimateFieldPair, Field } from './EstimateFieldInput.tsx';
import styles from './EstimateSheet.module.css';
import { rowMenuGroups } from './rowMenu.ts';
import { sealFromFile } from './sealPicture.ts';

export interface EstimateSheetProps {
  design: PageEstimateDesign;
  model: EstimateSheetModel;
  /** The toolbar above the sheet. */
  children?: ReactNode;
}

/** A price estimate, as it is printed. */
export function EstimateSheet({ design, model, children }: EstimateSheetProps) {
  const { t } = useTranslation('estimate');
  const { data, totals, live } = model;
  const frame = useRef<HTMLDivElement>(null);
  useEffect(() => {
    const { current } = frame;
    if (!live || !current) return;
    current.addEventListener('mousedown', keepInPlace);
    return () => current.removeEventListener('mousedown', keepInPlace);
  }, [live]);
  return (
    <div ref={frame} className={`page-estimate ${styles.frame}`} contentEditable={false}>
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
          <span>{t('sum')}</span>
          {design === 'form' && totals.total !== null && (
            <em>{t('inWords', { words: koreanWonWords(totals.total) })}</em>
          )}
          <strong>{won(totals.total)}</strong>
          <small>{t(data.vat ? 'withVat' : 'withoutVat')}</small>
        </p>
        <Items model={model} design={design} />
        <dl className={styles.totals}>
          {data.vat && (
            <>
              <Line label={t('subtotal')}>{won(totals.subtotal)}</Line>
              <Line label={t('vat')}>{won(totals.vat)}</Line>
            </>
          )}
          <Line label={t('total')}>{won(totals.total)}</Line>
        </dl>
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
  const isWriting = event.target instanceof Element && event.target.closest('input, textarea');
  if (!isWriting) event.preventDefault();
}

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
  const field = (name: string) => ({ name: `recipient.${name}`, label: t(`party.${name as 'name'}`) });
  return (
    <section aria-label={t('recipient')} className={styles.party}>
      <h3>{t('recipient')}</h3>
      <p className={styles.partyName}>
        <Field model={model} {...field('name')} />
        {(model.live || model.data.recipient.name) && <span>{t('honorific')}</span>}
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

function Seal({ model }: { model: EstimateSheetModel }) {
  const { t } = useTranslation('estimate');
  const { data, live, fillIn } = model;
  const picture = data.seal && <img src={data.seal} alt={t('seal')} />;
  if (!live) return picture && <span className={styles.seal}>{picture}</span>;
  async function choose({ target }: ChangeEvent<HTMLInputElement>): Promise<void> {
    const [file] = target.files ?? [];
    target.value = '';
    const seal = file && (await sealFromFile(file));
    if (seal) fillIn({ seal });
    else if (file) addToast({ type: 'warning', message: t('sealUnreadable') });
  }
  return (
    <label className={styles.seal} title={t('sealChoose')}>
      {picture || <Stamp size={20} strokeWidth={1.4} aria-hidden />}
      <input type="file" accept="image/png,image/jpeg,image/webp" aria-label={t('sealChoose')} onChange={choose} />
    </label>
  );
}

const COLUMNS = ['d', 'q', 'u', 'p'] as const;

function Items({ model, design }: { model: EstimateSheetModel; design: PageEstimateDesign }) {
  const { t } = useTranslation('estimate');
  const { data, totals, live, change } = model;
  const numbers = numberEstimateRows(data.items);
  const isForm = design === 'form';
  const empty = isForm ? Math.max(0, ESTIMATE_FORM_MIN_ROWS - data.items.length) : 0;
  const cellProps = (item: EstimateItem, column: EstimateCell['column']) => {
    const { size, weight, color } = item.s?.[column] ?? {};
    return { 'data-column': column, 'data-size': size, 'data-weight': weight, 'data-colour': color };
  };
  return (
    <>
      <table className={styles.items}>
        <thead>
          <tr>
            {isForm && <th data-column="n">{t('columns.n')}</th>}
            {[...COLUMNS, 'a' as const].map((column) => (
              <th key={column} data-column={column}>
                {t(`columns.${column}`)}
              </th>
            ))}
          </tr>
        </thead>
        <tbody>
          {data.items.map((item, row) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: rows have no id
            <tr key={row} data-title={isEstimateTitleRow(item) || undefined}>
              {isForm && <td data-column="n">{numbers[row]}</td>}
              {COLUMNS.map((column) => (
                <td key={column} {...cellProps(item, column)}>
                  <Field
                    model={model}
                    name={`items.${row}.${column}`}
                    label={t(`columns.${column}`)}
                    onFocus={() => model.selectCell({ row, column })}
                  />
                </td>
              ))}
              <td {...cellProps(item, 'a')}>
                {formatEstimateKrw(totals.lines[row])}
                {live && (
                  <ActionMenu groups={() => rowMenuGroups(model, row)}>
                    <button type="button" className={styles.rowMenu} aria-label={t('row.menu', { number: row + 1 })}>
                      <Ellipsis size={14} strokeWidth={1.6} aria-hidden />
                    </button>
                  </ActionMenu>
                )}
              </td>
            </tr>
          ))}
          {Array.from({ length: empty }, (_, row) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: all empty rows are the same
            <tr key={`empty-${row}`} aria-hidden>
              {Array.from({ length: 6 }, (_, column) => (
                // biome-ignore lint/suspicious/noArrayIndexKey: all empty cells are the same
                <td key={column} />
              ))}
            </tr>
          ))}
        </tbody>
      </table>
      {live && data.items.length < ESTIMATE_ITEM_MAX && (
        <button
          type="button"
          className={styles.addRow}
          onClick={() => change({ ...data, items: [...data.items, createEmptyEstimateItem()] })}
        >
          <Plus size={14} strokeWidth={1.6} aria-hidden />
          {t('row.add')}
        </button>
      )}
    </>
  );
}

function won(amount: number | null): string {
  return amount === null ? '–' : `₩${formatEstimateKrw(amount)}`;
}
