/** The parts that both tables in the dialogs for copied cells have. */
import { useTranslation } from 'react-i18next';
import { Checkbox, Select } from '../../../../../ui/index.ts';
import { COLUMN_ROLES, type ColumnRole, type Lines } from './tableItems.ts';

interface CopiedColumnsProps {
  /** What each column is. */
  roles: readonly ColumnRole[];
  /** The column that stays in view. */
  names?: number;
}

interface ColumnHeadingsProps extends CopiedColumnsProps {
  /** Whether nothing can be pasted until the user has chosen a column. */
  isUnanswered: boolean;
  onRole: (column: number, role: ColumnRole) => void;
}

/** The lists above the copied columns. */
export function ColumnHeadings({ roles, names, isUnanswered, onRole }: ColumnHeadingsProps) {
  const { t } = useTranslation('estimate');
  return roles.map((role, column) => (
    // biome-ignore lint/suspicious/noArrayIndexKey: the columns keep their order
    <th key={column} scope="col" data-name={column === names || undefined}>
      <Select
        size="sm"
        aria-label={t('paste.column', { number: column + 1 })}
        data-unanswered={isUnanswered || undefined}
        data-chosen={role !== 'none' || undefined}
        comboboxProps={{ width: 'max-content', position: 'bottom-start' }}
        allowDeselect={false}
        data={COLUMN_ROLES.map((value) => ({
          value,
          label: value === 'none' || value === 'extra' ? t(`paste.${value}`) : t(`columns.${value}`),
        }))}
        value={role}
        onChange={(value) => onRole(column, value as ColumnRole)}
      />
    </th>
  ));
}

export function CopiedCells({ line = [], roles, names }: CopiedColumnsProps & { line: Lines[number] | undefined }) {
  return roles.map((role, column) => (
    // biome-ignore lint/suspicious/noArrayIndexKey: the columns keep their order
    <td key={column} data-role={role} data-name={column === names || undefined}>
      {line[column]}
    </td>
  ));
}

interface ResultCellProps {
  result: string;
  /** Null if this isn't a discount that was copied without a minus sign. */
  isSubtracted: boolean | null;
  onSubtract: (isSubtracted: boolean) => void;
}

export function ResultCell({ result, isSubtracted, onSubtract }: ResultCellProps) {
  const { t } = useTranslation('estimate');
  return (
    <td>
      {result}
      {isSubtracted !== null && (
        <Checkbox
          label={t('added.subtract')}
          checked={isSubtracted}
          onChange={({ currentTarget }) => onSubtract(currentTarget.checked)}
        />
      )}
    </td>
  );
}
