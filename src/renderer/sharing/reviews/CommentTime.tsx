import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { reviewTimeLabel } from './reviewTimeLabel.ts';

const UPDATE_INTERVAL_MS = 60_000;

/** Shows how long ago a comment was written. A board can stay open all day, so the text is updated regularly. */
export function CommentTime({ time }: { time: string }) {
  const { t, i18n } = useTranslation('tools');
  const [now, setNow] = useState(Date.now);
  useEffect(() => {
    const timer = setInterval(() => setNow(Date.now()), UPDATE_INTERVAL_MS);
    return () => clearInterval(timer);
  }, []);
  return <time dateTime={time}>{reviewTimeLabel(time, { now, t, language: i18n.language })}</time>;
}
