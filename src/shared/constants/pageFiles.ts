/** The program's own pages, relative to the folder of the built pages. */
export const PAGE_FILES = {
  app: 'index.html',
  splash: 'splash.html',
  closePrompt: 'closePrompt.html',
} as const;

/** The splash screen and the frames of its animation. */
export const SPLASH_PAGE = {
  path: PAGE_FILES.splash,
  query: Object.fromEntries([1, 2, 3, 4].map((frame) => [`frame${frame}`, `splash/loading_${frame}.png`])),
};
