import { type BridgeSettings, bridgeContext } from './bridge-context';
import { crossingEnd, pageContext } from './crossing';
import { valueCodec } from './values';
import { windowGrips, windowManners } from './window-manners';

/** The text that runs in the bridge's context, before any script of the page: its host, then its own script. */
export function bridgeScript(settings: BridgeSettings, frameless: boolean, script: string): string {
  return `(() => {
    const tell = (${bridgeContext})(${crossingEnd}, (${valueCodec})(true), ${JSON.stringify(settings)});
    if (tell === null) return;
    (${windowManners})(${JSON.stringify(settings.page)});
    ${frameless ? `(${windowGrips})(tell);` : ''}
    ${script}
  })()`;
}

/** The text that runs in the page's own context after that, and still before its scripts. */
export function pageScript(): string {
  return `(${pageContext})(${crossingEnd}, (${valueCodec})())`;
}
