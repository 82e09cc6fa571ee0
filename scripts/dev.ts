/** Opens the program with pages that reload when their sources change. */
import { createServer } from 'vite';

const pages = await createServer({ configFile: 'vite.config.ts', logLevel: 'warn' });
await pages.listen();
process.env.APP_ENV = 'development';
await import('./start.ts');
