/** Where a navigation can lead. */
export type RuntimeDestination =
  | { kind: 'workspace'; pathRef?: { path: string } }
  | { kind: 'secure-outbound'; draftRef?: { draftId: string } }
  | { kind: 'my-assets'; assetRef?: { assetId: string } }
  | { kind: 'settings'; section?: string };

/** Two destinations are the same exactly when these texts are equal. */
export function encodeDestination(destination: RuntimeDestination): string {
  switch (destination.kind) {
    case 'workspace':
      return `workspace|path=${destination.pathRef?.path ?? ''}`;
    case 'secure-outbound':
      return `secure-outbound|draft=${destination.draftRef?.draftId ?? ''}`;
    case 'my-assets':
      return `my-assets|asset=${destination.assetRef?.assetId ?? ''}`;
    case 'settings':
      return `settings|section=${destination.section ?? ''}`;
    default:
      return 'unknown';
  }
}
