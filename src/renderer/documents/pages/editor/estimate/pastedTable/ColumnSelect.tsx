import { useTranslation } from 'react-i18next';
import { Select } from '../../../../../ui/index.ts';
import { COLUMN_ROLES, type ColumnRole } from './tableItems.ts';

interface ColumnSelectProps {
  column: number;
  role: ColumnRole;
  /** Whether nothing can be pasted until the user has chosen a column. */
  isUnanswered: boolean;
  onRole: (column: number, role: ColumnRole) => void;
}

/** The list above a copied column. */
export function ColumnSelect({ column, role, isUnanswered, onRole }: ColumnSelectProps) {
  const { t } = useTranslation('estimate');
  return (
    <Select
      size="sm"
      aria-label={t('paste.column', { number: column + 1 })}
      data-unanswered={isUnanswered || undefined}
      data-chosen={role !== 'none' || undefined}
      comboboxProps={{ width: 'max-content', position: 'bottom-start' }}
      allowDeselect={false}
      data={COLUMN_ROLES.map((value) => ({
        value,
        label: value === 'none' ? t('paste.none') : t(`columns.${value}`),
      }))}
      value={role}
      onChange={(value) => onRole(column, value as ColumnRole)}
    />
  );
}

/** Names and amounts can have several columns, the other fields only one. */
export function chooseRole(roles: readonly ColumnRole[], column: number, role: ColumnRole): ColumnRole[] {
  const isOnly = role !== 'd' && role !== 'a';
  return roles.map((other, index) => (index === column ? role : isOnly && other === role ? 'none' : other));
}
