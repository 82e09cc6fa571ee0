import { type FormEvent, useRef, useState } from 'react';
import type { VrFormFieldKey, VrProjectFormConfig } from '../../../../shared/vr/model.ts';
import { VR_PROJECT_FORM_FIELD_KEYS } from '../../../../shared/vr/vrProjectSchema.ts';
import { VR_TEXTS } from '../../../../shared/vr/vrTexts.ts';
import { resolveVrReservationAt } from '../reservation.ts';
import { VIEWER_TEXTS, type ViewerLanguage } from '../viewerTexts.ts';
import styles from './Card.module.css';
import { Card } from './InfoWindow.tsx';

export interface LeadEntry {
  fields: Partial<Record<VrFormFieldKey, string>>;
  /** In UTC. An empty string if there is no reservation. */
  reservationAt: string;
  /** The visitor's time zone, so that the report shows the same day and time as the form. */
  timeZone: string;
}

/** Resolves when the server has received the form. */
export type SubmitLead = (entry: LeadEntry) => Promise<void>;

export interface LeadFormProps {
  form: VrProjectFormConfig;
  language: ViewerLanguage;
  submitLead: SubmitLead;
  onClose: () => void;
}

type Problems = Partial<Record<VrFormFieldKey | 'reservation' | 'consent' | 'form', string>>;

const INPUT_TYPES: Readonly<Record<VrFormFieldKey, string>> = {
  name: 'text',
  phone: 'tel',
  email: 'email',
  message: '',
};

export function LeadForm({ form, language, submitLead, onClose }: LeadFormProps) {
  const texts = VIEWER_TEXTS[language];
  const names = VR_TEXTS[language].formFields;
  const [state, setState] = useState<'open' | 'sending' | 'sent'>('open');
  const [problems, setProblems] = useState<Problems>({});
  const keys = VR_PROJECT_FORM_FIELD_KEYS.filter((key) => form.fields[key].enabled);
  const { reservation, consent } = form;
  const entries = useRef<HTMLFormElement>(null);
  // On a phone, people tap beside the form to hide the keyboard. That must not discard what they have typed.
  const hasInput = () => Boolean(entries.current && [...new FormData(entries.current).values()].some(Boolean));

  const send = async (event: FormEvent<HTMLFormElement>) => {
    event.preventDefault();
    const data = new FormData(event.currentTarget);
    const entered = (name: string) => String(data.get(name) ?? '').trim();
    const reservationAt = resolveVrReservationAt(
      { reservationDate: entered('date'), reservationTime: entered('time') },
      reservation,
    );
    const found: Problems = {};
    for (const key of keys) {
      if (form.fields[key].required && !entered(key)) found[key] = texts.lead.required;
      else if (key === 'email' && entered(key) && !/^\S+@\S+\.\S+$/.test(entered(key))) {
        found[key] = texts.lead.invalidEmail;
      }
    }
    if (reservationAt === null) found.reservation = texts.lead.past;
    // Without this, a date without a time would be dropped, and the visitor would expect to be booked.
    else if (!reservationAt && (entered('date') || entered('time'))) found.reservation = texts.lead.required;
    if (!data.has('consent')) found.consent = texts.lead.consentNeeded;
    setProblems(found);
    if (reservationAt === null || Object.keys(found).length > 0) return;

    setState('sending');
    try {
      const fields = Object.fromEntries(keys.map((key) => [key, entered(key)]));
      const { timeZone } = Intl.DateTimeFormat().resolvedOptions();
      await submitLead({ fields, reservationAt, timeZone });
      setState('sent');
    } catch {
      setProblems({ form: texts.lead.failed });
      setState('open');
    }
  };

  const problem = (key: keyof Problems) => problems[key] && <em role="alert">{problems[key]}</em>;
  return (
    // The button that had the focus disappears, and Escape only works inside the card. A new card takes the focus.
    <Card
      key={String(state === 'sent')}
      label={form.title}
      closeLabel={texts.close}
      onClose={onClose}
      hasInput={hasInput}
    >
      <h2>{form.title}</h2>
      {state === 'sent' ? (
        <p role="status">{texts.lead.sent}</p>
      ) : (
        <form ref={entries} className={styles.form} noValidate onSubmit={(event) => void send(event)}>
          {keys.map((key) => (
            <label key={key} htmlFor={`vr-lead-${key}`}>
              <span>
                {names[key]}
                {form.fields[key].required && ' *'}
              </span>
              {key === 'message' ? (
                <textarea id={`vr-lead-${key}`} name={key} rows={3} maxLength={2000} />
              ) : (
                <input id={`vr-lead-${key}`} name={key} type={INPUT_TYPES[key]} maxLength={200} />
              )}
              {problem(key)}
            </label>
          ))}
          {reservation.enabled && (reservation.dateEnabled || reservation.timeEnabled) && (
            <fieldset>
              <legend>{reservation.dateEnabled ? texts.lead.reservation : texts.lead.reservationToday}</legend>
              {reservation.dateEnabled && <input name="date" type="date" aria-label={texts.lead.date} />}
              {reservation.timeEnabled && <input name="time" type="time" aria-label={texts.lead.time} />}
              {problem('reservation')}
            </fieldset>
          )}
          <div className={styles.consent}>
            <p>{consent.purposeText}</p>
            <p>{texts.lead.retention.replace('{{days}}', String(consent.retentionDays))}</p>
            <label>
              <input name="consent" type="checkbox" /> <span>{consent.label}</span>
            </label>
            {problem('consent')}
          </div>
          {problem('form')}
          <button
            type="submit"
            disabled={state === 'sending'}
            style={{ background: form.fabBackgroundColor, color: form.fabTextColor }}
          >
            {form.submitLabel}
          </button>
        </form>
      )}
    </Card>
  );
}
