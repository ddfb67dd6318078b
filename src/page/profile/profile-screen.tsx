import { useEffect, useEffectEvent, useRef } from 'react';
import { useConversationsReady } from '../conversation/conversation-gate';
import { ProfilePage, type ProfileSource } from './profile-page';
import { type ProfileMode, useProfileEditor } from './use-profile-editor';

export interface ProfileScreenProps {
  mode: ProfileMode;
  source?: ProfileSource;
  /** Called once: when the user leaves, and as soon as conversations aren't ready. */
  onClose: () => void;
}

/** The editor of what the user shows their contacts. */
export function ProfileScreen({ mode, source = 'conversation', onClose }: ProfileScreenProps) {
  const ready = useConversationsReady();
  const closed = useRef(false);
  function close() {
    if (closed.current) return;
    closed.current = true;
    onClose();
  }
  const closeNow = useEffectEvent(close);
  useEffect(() => {
    if (!ready) closeNow();
  }, [ready]);
  return ready ? <Editor mode={mode} source={source} onClose={close} /> : null;
}

function Editor({ mode, source, onClose }: Required<ProfileScreenProps>) {
  return <ProfilePage editor={useProfileEditor(mode, onClose)} source={source} />;
}
