import { createContext } from 'react';

/** The help guide of the window, as the pieces beside it steer it. Without one they show nothing of it. */
export interface HelpGuide {
  on: boolean;
  setOn(on: boolean): void;
  restart(): void;
  /** The notice about AI connections was shown. */
  markAiConnectSeen(): void;
}

export const HelpGuideContext = createContext<HelpGuide | null>(null);
