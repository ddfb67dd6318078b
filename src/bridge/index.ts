/*
 * Puts two objects on the bridge host: the client and the developer switches, whose values are
 * read once from the environment at load.
 */
import type { ExposedApi } from '@corvel/desktop/bridge-host';
import type { CvlClientDev } from '#shared/cvl-client';
import { createClient } from './client';

const { bridgeHost } = globalThis;
const { env } = bridgeHost;

/**
 * The two flags need exactly '1'; an unset preview variable becomes an empty string.
 */
const dev: CvlClientDev = {
  devPanel: env.CVL_DEVPANEL === '1',
  authPreview: env.CVL_AUTH_PREVIEW === '1',
  onboardPreview: env.CVL_UI05_PREVIEW ?? '',
  pinDialogPreview: env.CVL_UI20_PREVIEW ?? '',
  vaultPreview: env.CVL_VAULT_PREVIEW ?? '',
  convPreview: env.CVL_CONV_PREVIEW ?? '',
  overviewPreview: env.CVL_OVERVIEW_PREVIEW ?? '',
};

bridgeHost.expose('cvlClient', createClient(bridgeHost) as unknown as ExposedApi);
bridgeHost.expose('cvlClientDev', dev as unknown as ExposedApi);
