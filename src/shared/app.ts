import type { Request } from './requests';
import type { SiteLinkKey } from './site-links';
import type { SupportExportResult, SupportInfo } from './support';

export interface AppRequests {
  'app.getVersion': Request<undefined, string>;
  /** Its name and version, such as "Windows 10.0". */
  'app.getSystem': Request<undefined, string>;
  'app.ping': Request<undefined, 'pong'>;
  /** False when no browser opened it. */
  'app.openSiteLink': Request<{ key: SiteLinkKey }, boolean>;
  'app.exportSupportInfo': Request<SupportInfo, SupportExportResult>;
}
