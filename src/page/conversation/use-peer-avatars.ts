import { useRuntime } from '@corvel/page-runtime/react';
import { useEffect, useState } from 'react';
import { peerAvatarSrc, readPeerProfile } from './peer-profiles';

const NONE: ReadonlyMap<string, string> = new Map();

/** Relationship id to the other person's picture, as far as they have one. Read again with each new `reloadKey`. */
export function usePeerAvatars(
  relationshipIds: readonly string[],
  reloadKey: string | number,
): ReadonlyMap<string, string> {
  const status = useRuntime().atoms.get('conversation.status');
  const [avatars, setAvatars] = useState(NONE);
  const idSet = [...new Set(relationshipIds)].sort().join('|');
  if (idSet === '' && avatars !== NONE) setAvatars(NONE);

  // biome-ignore lint/correctness/useExhaustiveDependencies: a new key is the reason to read again
  useEffect(() => {
    if (idSet === '') return;
    let wanted = true;
    const ids = idSet.split('|');
    void Promise.all(ids.map((id) => readPeerProfile(status.get(), id).then(peerAvatarSrc))).then(
      (sources) => {
        if (!wanted) return;
        const found = ids.flatMap((id, index) => (sources[index] ? [[id, sources[index]] as const] : []));
        setAvatars((last) =>
          last.size === found.length && found.every(([id, src]) => last.get(id) === src)
            ? last
            : new Map(found),
        );
      },
    );
    return () => {
      wanted = false;
    };
  }, [status, idSet, reloadKey]);
  return avatars;
}
