import type { BorderChoice } from './cellGrids.ts';

const LIGHT = 1;
const HEAVY = 2.5;
const DASHES = '1.5 2.5';

/** An icon of a table with four cells and the selected borders. */
export function BorderKindIcon({ choice }: { choice: BorderChoice }) {
  const dashes = choice === 'dotted' || choice === 'none' ? DASHES : undefined;
  return (
    <svg
      width={16}
      height={16}
      viewBox="0 0 24 24"
      fill="none"
      stroke="currentColor"
      strokeDasharray={dashes}
      opacity={choice === 'none' ? 0.4 : 1}
      aria-hidden
    >
      <rect x={4} y={4} width={16} height={16} strokeWidth={choice === 'thick' || choice === 'outer' ? HEAVY : LIGHT} />
      <path d="M12 4v16M4 12h16" strokeWidth={choice === 'thick' ? HEAVY : LIGHT} />
    </svg>
  );
}
