/*
 * Gives the page its view of navigation, reachability and overlays. Apart from `nav.request`, each
 * handler is a plain read of a current snapshot. A navigation request carries the snapshot
 * revision the page expects along with the module, and the authority alone decides on both;
 * nothing is judged or corrected here.
 */
import type { RequestParams } from '#shared/requests';
import type { OverlayCoordination } from '../overlay/overlay-coordination';
import type { NavigationAuthority } from '../policy/navigation-authority';
import type { Handlers } from './frame';

interface NavigationHosts {
  navigation: Pick<NavigationAuthority, 'request' | 'snapshotPayload'>;
  overlays: Pick<OverlayCoordination, 'snapshot' | 'diagnosticsSnapshot' | 'continuationSnapshot'>;
}

export function navigationHandlers({
  navigation,
  overlays,
}: NavigationHosts): Handlers<'nav'> & Handlers<'reachability'> & Handlers<'overlay'> {
  return {
    // Both fields as sent: the authority answers whatever they hold.
    'nav.request': (params) => {
      const { moduleId, expectedSnapshotRevision } = params as RequestParams<'nav.request'>;
      return navigation.request(moduleId, expectedSnapshotRevision);
    },
    'reachability.snapshot': () => navigation.snapshotPayload(),
    'overlay.snapshot': () => overlays.snapshot(),
    'overlay.diagnosticsSnapshot': () => overlays.diagnosticsSnapshot(),
    'overlay.continuationSnapshot': () => overlays.continuationSnapshot(),
  };
}
