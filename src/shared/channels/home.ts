import type { ProjectId } from '../ids.ts';
import type { Call } from './form.ts';
import type { FiguresAnswer } from './project.ts';
import type { OfKnownAccount } from './projectAnswers.ts';

export interface ReviewOpenCount {
  boardId: ProjectId;
  scope: 'shared' | 'team';
  openCount: number;
  latestOpenAt: string;
  readOnly: boolean;
}

interface PlanningItem {
  id: string;
  start: string;
  end: string | null;
  status: string;
  color: string;
}

export interface UpcomingEvent extends PlanningItem {
  title: string;
  allDay: boolean;
}

export interface UpcomingTask extends PlanningItem {
  text: string;
  type: 'task' | 'summary' | 'milestone';
  progress: number | null;
}

export interface UpcomingPlanning {
  boardId: ProjectId;
  calendarEvents: UpcomingEvent[];
  ganttTasks: UpcomingTask[];
  /** True if there are more entries than the response contains. */
  truncated: boolean;
  readOnly: boolean;
}

export interface HomeCalls {
  'home:review-open-counts': Call<OfKnownAccount & { boardIds: string[] }, FiguresAnswer<ReviewOpenCount>>;
  /** The range includes both days and must not exceed 30 days between them. */
  'home:upcoming-planning': Call<
    OfKnownAccount & { boardIds: string[]; from: string; to: string },
    FiguresAnswer<UpcomingPlanning>
  >;
}
