import { createContext } from 'react';

/** Controls the help guide. Without this context, components hide its settings. */
export interface HelpGuide {
  on: boolean;
  setOn(on: boolean): void;
  restart(): void;
  /** Call it when the notice about AI connections was shown. */
  markAiConnectSeen(): void;
}

export const HelpGuideContext = createContext<HelpGuide | null>(null);
