import { useEffect, useState } from 'react';
import '../../ui/pretendard.css';

/**
 * Returns false until the font for new texts is loaded. Until then, a canvas would draw them in another font, and would
 * not be redrawn afterwards.
 */
export function useTypeface(): boolean {
  const [isLoaded, setLoaded] = useState(false);
  useEffect(() => {
    const done = () => setLoaded(true);
    // If the font can't be loaded, the system's font is used.
    document.fonts.load('16px Pretendard').then(done, done);
  }, []);
  return isLoaded;
}
