import { createRoot } from 'react-dom/client';
import { i18n, startTexts } from '../locales/index.ts';
import { KitGallery } from '../ui/gallery/KitGallery.tsx';
import { UiProvider } from '../ui/UiProvider.tsx';
import { SignInScreen } from './signIn/SignInScreen.tsx';

async function start() {
  await startTexts();
  await i18n.loadNamespaces('auth');
  createRoot(document.getElementById('root') as HTMLElement).render(
    <UiProvider>{location.search.includes('kit') ? <KitGallery /> : <SignInScreen />}</UiProvider>,
  );
}
void start();
