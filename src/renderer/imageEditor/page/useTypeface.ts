import { useEffect, useState } from 'react';
import '../../ui/pretendard.css';

/** False until the typeface of new texts is loaded. A canvas would draw them in another one, and not notice the change. */
export function useTypeface(): boolean {
  const [isLoaded, setLoaded] = useState(false);
  useEffect(() => {
    const done = () => setLoaded(true);
    // The system's own typeface has to do if this one can't be read.
    document.fonts.load('16px Pretendard').then(done, done);
  }, []);
  return isLoaded;
}
