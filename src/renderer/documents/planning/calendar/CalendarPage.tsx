import type { ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import type { PlanningEditor } from '../usePlanning.ts';
import { CalendarPanel } from './CalendarPanel.tsx';

export interface CalendarPageProps extends PlanningEditor {
  /** Renders the tools of this view in the bar of the page. */
  bar: (tools: ReactNode) => ReactNode;
  /** The event that a link to this page refers to. */
  openIntent?: string | null;
  onOpenIntentDone?: () => void;
  onShowTask: (taskId: string) => void;
}

export function BoardPlanningCalendarPage({ openIntent = null, ...props }: CalendarPageProps) {
  const { i18n } = useTranslation('canvas');
  return <CalendarPanel {...props} openIntent={openIntent} language={i18n.language} dayPanel />;
}
