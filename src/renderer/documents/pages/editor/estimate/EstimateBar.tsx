import { Building2, History, X } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import {
  type EstimateRecipient,
  PAGE_ESTIMATE_DESIGNS,
  type PageEstimateDesign,
} from '../../../../../shared/pages/pageEstimateContract.ts';
import { invokeMain } from '../../../../bridge/index.ts';
import { ActionMenu, addToast, Button, Popover, SegmentedControl, Switch } from '../../../../ui/index.ts';
import { forgetBusinessProfile } from './businessProfile.ts';
import type { EstimateSheetModel } from './EstimateBlock.tsx';
import styles from './EstimateSheet.module.css';
import { forgetRecipient, recentRecipients } from './recentRecipients.ts';

export interface EstimateBarProps {
  design: PageEstimateDesign;
  model: EstimateSheetModel;
  onDesign: (design: PageEstimateDesign) => void;
}

/** The toolbar of an estimate, which is not printed. */
export function EstimateBar({ design, model, onDesign }: EstimateBarProps) {
  const { t } = useTranslation('estimate');
  const { data, change } = model;

  async function fillInCompany(): Promise<void> {
    const answer = await invokeMain('pages:get-business-profile').catch(() => null);
    if (!answer?.success) return void addToast({ type: 'error', message: t('company.failed') });
    if (!answer.profile) return void addToast({ type: 'info', message: t('company.none') });
    const { seal, ...supplier } = answer.profile;
    model.fillIn({ supplier, seal });
  }

  async function rememberCompany(): Promise<void> {
    const supplier = { ...data.supplier, seal: data.seal };
    const answer = await invokeMain('pages:save-business-profile', { supplier }).catch(() => null);
    forgetBusinessProfile();
    if (answer?.success) addToast({ type: 'success', message: t('company.saved') });
    else addToast({ type: 'error', message: t('company.failed') });
  }

  return (
    <div className={styles.bar}>
      <SegmentedControl
        size="xs"
        aria-label={t('design.label')}
        value={design}
        onChange={(next) => onDesign(next as PageEstimateDesign)}
        data={PAGE_ESTIMATE_DESIGNS.map((value) => ({ value, label: t(`design.${value}`) }))}
      />
      <Switch
        label={t('addVat')}
        checked={data.vat}
        onChange={({ currentTarget: { checked } }) => change({ ...data, vat: checked })}
      />
      <span className={styles.space} />
      <RecentRecipients onPick={model.pickRecipient} />
      <ActionMenu
        groups={() => [
          {
            entries: [
              { label: t('company.fill'), run: () => void fillInCompany() },
              { label: t('company.save'), disabled: !data.supplier.name.trim(), run: () => void rememberCompany() },
            ],
          },
        ]}
      >
        <Button size="sm" variant="quiet" icon={Building2}>
          {t('company.mine')}
        </Button>
      </ActionMenu>
    </div>
  );
}

function RecentRecipients({ onPick }: { onPick: (recipient: EstimateRecipient) => void }) {
  const { t } = useTranslation('estimate');
  const [shown, setShown] = useState<readonly EstimateRecipient[] | null>(null);
  return (
    <Popover opened={shown !== null} onChange={(isOpen) => !isOpen && setShown(null)} position="bottom-end">
      <Popover.Target>
        <Button size="sm" variant="quiet" icon={History} onClick={() => setShown(shown ? null : recentRecipients())}>
          {t('recent.title')}
        </Button>
      </Popover.Target>
      <Popover.Dropdown className={styles.recent}>
        {shown?.length === 0 && <p>{t('recent.none')}</p>}
        {shown?.map((recipient) => (
          <div key={recipient.name}>
            <button
              type="button"
              onClick={() => {
                onPick(recipient);
                setShown(null);
              }}
            >
              {recipient.name}
            </button>
            <button
              type="button"
              aria-label={t('recent.forget', { name: recipient.name })}
              onClick={() => {
                forgetRecipient(recipient.name);
                setShown(recentRecipients());
              }}
            >
              <X size={14} strokeWidth={1.6} aria-hidden />
            </button>
          </div>
        ))}
      </Popover.Dropdown>
    </Popover>
  );
}
