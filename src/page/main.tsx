/*
 * Starts the page: it finds the root element, installs the handling of held keys on the document,
 * and draws the app inside its runtime and snackbar providers once the fonts' promise is
 * fulfilled.
 */
import { log } from '@corvel/log';
import { RuntimeProvider } from '@corvel/page-runtime/react';
import { StrictMode } from 'react';
import { createRoot } from 'react-dom/client';
import { SnackbarStack } from './kit';
import { commonFontsReady } from './kit/fonts';
import { pressOnce } from './lib/press-once';
import { createClientRuntime } from './runtime/create-client-runtime';
import { AppShell } from './shell/app-shell';

const root = document.getElementById('root');
// Stops before anything is installed or drawn, and lets `root` count as non-null below.
if (root === null) throw new Error('[client] #root not found');
pressOnce();

void commonFontsReady.then(() =>
  createRoot(root).render(
    <StrictMode>
      <RuntimeProvider
        factory={createClientRuntime}
        onDestroyError={(error) => log.error('[client/runtime destroy error]', error)}
      >
        <SnackbarStack>
          <AppShell />
        </SnackbarStack>
      </RuntimeProvider>
    </StrictMode>,
  ),
);
