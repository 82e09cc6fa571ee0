/*
 * Edits the project's formConfig: whether the form is on, its texts and button colours, the fields
 * it asks for, the reservation part, and the consent with its retention time. Each control sends a
 * partial change, which is merged into the current config together with the standard texts from
 * useVrTexts. The controls show what the project holds, except for a purpose that was just
 * emptied, which is covered by local state.
 */
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import {
  VR_PROJECT_FORM_CONSENT_LABEL_MAX_LENGTH,
  VR_PROJECT_FORM_CONSENT_PURPOSE_MAX_LENGTH,
  VR_PROJECT_FORM_FIELD_KEYS,
  VR_PROJECT_FORM_RETENTION_DAYS_MAX,
  VR_PROJECT_FORM_RETENTION_DAYS_MIN,
  VR_PROJECT_FORM_SUBMIT_LABEL_MAX_LENGTH,
  VR_PROJECT_FORM_TITLE_MAX_LENGTH,
} from '../../../../shared/vr/vrProjectSchema.ts';
import { Checkbox, NumberField, TextArea, TextField } from '../../../ui/index.ts';
import { ColorField, Section, SwitchField } from '../fields.tsx';
import { type LeadFormPatch, mergeVrLeadFormConfig } from '../tour/tourEdits.ts';
import { useVrTexts } from '../useVrTexts.ts';
import { useWorkspace } from '../workspaceContext.ts';
import styles from './SettingsPanel.module.css';

/**
 * The names serve as keys of form.reservation and as ends of translation keys. 'enabled' comes
 * first, because the other two switches can't be used while it is off.
 */
const RESERVATION = ['enabled', 'dateEnabled', 'timeEnabled'] as const;

export function LeadFormPanel() {
  const { t } = useTranslation('vrBuilder');
  const texts = useVrTexts();
  const { project, edit } = useWorkspace();
  const { formConfig: form } = project;
  /** An enabled form must have a purpose, so the tour gets the standard text while the user replaces it. */
  const [isPurposeEmpty, setPurposeEmpty] = useState(false);
  // The merge starts from the config that edit passes in, so quick changes in a row build on each
  // other. It also gets the standard texts to fall back on. A name such as 'title' becomes "form
  // title", and an empty one stays empty.
  const patch = (change: LeadFormPatch, name = '') =>
    edit(
      (current) => ({
        ...current,
        formConfig: mergeVrLeadFormConfig(current.formConfig, change, texts.leadForm),
      }),
      name && `form ${name}`,
    );
  return (
    <>
      <Section>
        <SwitchField label={t('form.enabled')} value={form.enabled} onChange={(enabled) => patch({ enabled })} />
        <TextField
          label={t('form.title')}
          maxLength={VR_PROJECT_FORM_TITLE_MAX_LENGTH}
          value={form.title}
          onChange={(title) => patch({ title }, 'title')}
        />
        <TextField
          label={t('form.submitLabel')}
          maxLength={VR_PROJECT_FORM_SUBMIT_LABEL_MAX_LENGTH}
          value={form.submitLabel}
          onChange={(submitLabel) => patch({ submitLabel }, 'submit')}
        />
        <ColorField
          label={t('form.buttonColor')}
          value={form.fabBackgroundColor}
          onChange={(fabBackgroundColor) => patch({ fabBackgroundColor }, 'bg')}
        />
        <ColorField
          label={t('form.buttonTextColor')}
          value={form.fabTextColor}
          onChange={(fabTextColor) => patch({ fabTextColor }, 'fg')}
        />
      </Section>
      <Section title={t('form.fields')}>
        {VR_PROJECT_FORM_FIELD_KEYS.map((key) => {
          // Both checkboxes send the whole field with one flag changed. Switching off a required
          // field sends enabled false and required still true, so that choice isn't lost, and the
          // second checkbox is merely disabled.
          const field = form.fields[key];
          return (
            <div key={key} className={styles.row}>
              <Checkbox
                label={texts.formFields[key]}
                checked={field.enabled}
                onChange={(event) => patch({ fields: { [key]: { ...field, enabled: event.currentTarget.checked } } })}
              />
              <Checkbox
                label={t('form.required')}
                aria-label={`${texts.formFields[key]}: ${t('form.required')}`}
                disabled={!field.enabled}
                checked={field.required}
                onChange={(event) => patch({ fields: { [key]: { ...field, required: event.currentTarget.checked } } })}
              />
            </div>
          );
        })}
      </Section>
      <Section title={t('form.reservation')}>
        {RESERVATION.map((name) => (
          <SwitchField
            key={name}
            label={t(`form.reservationFields.${name}`)}
            disabled={name !== 'enabled' && !form.reservation.enabled}
            value={form.reservation[name]}
            onChange={(value) => patch({ reservation: { [name]: value } })}
          />
        ))}
      </Section>
      <Section title={t('form.consent')}>
        <TextArea
          label={t('form.purpose')}
          hint={t('form.purposeHint')}
          maxLength={VR_PROJECT_FORM_CONSENT_PURPOSE_MAX_LENGTH}
          value={isPurposeEmpty ? '' : form.consent.purposeText}
          onChange={(purposeText) => {
            // Spaces alone count as empty too. The text area then shows nothing instead of the
            // standard text, which would otherwise appear under the user's cursor. The first
            // letter typed ends this, and so does leaving the field, which brings the project's
            // text into view.
            setPurposeEmpty(purposeText.trim() === '');
            // Sent even if empty, so that the merge can put the standard text in place of the old
            // purpose.
            patch({ consent: { purposeText } }, 'purpose');
          }}
          onBlur={() => setPurposeEmpty(false)}
        />
        <TextField
          label={t('form.consentLabel')}
          maxLength={VR_PROJECT_FORM_CONSENT_LABEL_MAX_LENGTH}
          value={form.consent.label}
          onChange={(label) => patch({ consent: { label } }, 'consent')}
        />
        <NumberField
          label={t('form.retentionDays')}
          min={VR_PROJECT_FORM_RETENTION_DAYS_MIN}
          max={VR_PROJECT_FORM_RETENTION_DAYS_MAX}
          allowDecimal={false}
          value={form.consent.retentionDays}
          onChange={(value) => {
            // The field can report something other than a number, and the project then keeps its
            // last number of days.
            if (typeof value === 'number') patch({ consent: { retentionDays: value } }, 'retention');
          }}
        />
      </Section>
    </>
  );
}
