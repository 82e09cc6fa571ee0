/** The program's own pages, by their path below the built pages' folder. */
export const PAGE_FILES = {
  app: 'index.html',
  splash: 'splash.html',
  closePrompt: 'closePrompt.html',
} as const;

/** Frames of the splash animation, in order. */
export const SPLASH_FRAMES = [1, 2, 3, 4].map((frame) => `splash/loading_${frame}.png`);
