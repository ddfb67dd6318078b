/*
 * Passes the page's update requests to the update service, and answers with the initial state as
 * long as there is no service.
 */
import { INITIAL_UPDATE_STATE } from '#shared/update';
import type { QuitGuard } from '../lifecycle/quit-guard';
import type { UpdateService } from '../update/update-service';
import type { Handlers } from './frame';

interface UpdateHosts {
  /** Null until the application is ready. */
  updates: () => Pick<UpdateService, 'getState' | 'check' | 'download' | 'install'> | null;
  quitGuard: Pick<QuitGuard, 'allowsQuit'>;
}

export function updateHandlers({ updates, quitGuard }: UpdateHosts): Handlers<'update'> {
  return {
    'update.getState': () => updates()?.getState() ?? INITIAL_UPDATE_STATE,
    'update.check': () => updates()?.check() ?? INITIAL_UPDATE_STATE,
    'update.download': () => updates()?.download() ?? INITIAL_UPDATE_STATE,
    'update.install': async () => {
      // Held in a variable so that the phase check and the install after the wait below use the
      // same service.
      const service = updates();
      if (!service) return INITIAL_UPDATE_STATE;
      // The installer will end the client without a question.
      const mayInstall = service.getState().phase === 'ready' && (await quitGuard.allowsQuit());
      // The guard is asked only in phase ready. After a refusal the state is read anew, as it may
      // have changed during the wait.
      return mayInstall ? service.install() : service.getState();
    },
  };
}
