import type { Request } from './requests';
import type { SiteLinkKey } from './site-links';
import type { SupportExportResult, SupportInfo } from './support';

export interface AppRequests {
  'app.getVersion': Request<undefined, string>;
  'app.ping': Request<undefined, 'pong'>;
  'app.openSiteLink': Request<{ key: SiteLinkKey }, boolean>;
  'app.exportSupportInfo': Request<SupportInfo, SupportExportResult>;
}
