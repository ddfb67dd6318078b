import { windowsPath } from '@corvel/windows-files';
import { UPDATE_STATE_TOPIC } from '#shared/update';
import type { ClientContext } from '../context';
import { getOrCreateClientId } from './update-clientid';
import { UpdateService } from './update-service';

/** Without the real service there is no source of updates, and the client counts as up to date. */
export function startUpdates({
  desktop: { app },
  env,
  events,
}: Pick<ClientContext, 'desktop' | 'env' | 'events'>): UpdateService {
  const service = new UpdateService({
    currentVersion: app.version,
    serverUrl: env.realBackend ? env.serverUrl : '',
    clientId: getOrCreateClientId(app.userDataDir),
    artifactDir: windowsPath.join(app.userDataDir, 'updates'),
    onState: (state) => events.publish(UPDATE_STATE_TOPIC, state),
  });
  void service.start();
  return service;
}
