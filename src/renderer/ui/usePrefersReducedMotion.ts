import { useEffect, useState } from 'react';

/** For movement that no style sheet makes: whether the system asks for less of it. */
export function usePrefersReducedMotion(): boolean {
  const [reduced, setReduced] = useState(false);
  useEffect(() => {
    const wish = globalThis.matchMedia?.('(prefers-reduced-motion: reduce)');
    if (!wish) return;
    const follow = () => setReduced(wish.matches);
    follow();
    wish.addEventListener('change', follow);
    return () => wish.removeEventListener('change', follow);
  }, []);
  return reduced;
}
