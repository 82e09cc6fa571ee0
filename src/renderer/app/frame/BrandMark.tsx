/** The logo, in the color of the surrounding text. */
export function BrandMark({ size = 20 }: { size?: number }) {
  return (
    <svg width={size} height={size} viewBox="4 4 40 40" fill="currentColor" aria-hidden="true">
      <path fillOpacity="0.6" d="M13 4H35A9 9 0 0 1 44 13V17H4V13A9 9 0 0 1 13 4Z" />
      <path d="M4 21H22V44H13A9 9 0 0 1 4 35Z" />
      <path fillOpacity="0.32" d="M26 21H44V35A9 9 0 0 1 35 44H26Z" />
    </svg>
  );
}
