import { BrandMark } from './BrandMark.tsx';
import styles from './TopBar.module.css';

export interface TopBarBrandProps {
  /** Without it, the brand is not a button. */
  onClick?: () => void;
  label: string;
  disabled?: boolean;
  title?: string;
}

export function TopBarBrand({ onClick, label, disabled = false, title }: TopBarBrandProps) {
  const brand = (
    <>
      <BrandMark />
      <span className={styles.name}>
        Tarvex<span>brd</span>
      </span>
    </>
  );
  if (!onClick) return <div className={styles.brand}>{brand}</div>;
  return (
    <button
      type="button"
      id="topnav-brand"
      className={`topnav-clickable ${styles.brand}`}
      aria-label={label}
      title={title}
      disabled={disabled}
      style={{ cursor: disabled ? 'progress' : 'pointer' }}
      onClick={onClick}
    >
      {brand}
    </button>
  );
}
