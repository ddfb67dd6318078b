/*
 * Decides which messaging screen stands: the contact book, the conversation workspace, the gate
 * shown until conversations are ready, or a sample chat in demo mode. Requests from elsewhere and
 * from the page's own buttons go through one function, which either selects a conversation and
 * closes the book or opens the book on a tab. The selection, the book and the editor are kept here
 * because the workspace is unmounted while the book is shown. An open editor lies over the
 * workspace and holds the book back until it closes.
 */
import { lookup } from '@corvel/i18n';
import { useCallback, useLayoutEffect, useRef, useState } from 'react';
import { ContactsScreen, type ContactsTab } from '../contacts/contacts-screen';
import {
  Button,
  ContactsIcon,
  type ConversationTarget,
  PageFrame,
  takeConversationTarget,
  useConversationTarget,
} from '../kit';
import { isFocusLost } from '../lib/use-arrival';
import { ProfileScreen } from '../profile';
import type { ProfileMode } from '../profile/use-profile-editor';
import { ConversationGate, useConversationsReady } from './conversation-gate';
import './conversation-page.css';
import { ConversationWorkspace } from './conversation-workspace';
import { SampleChat } from './sample-chat';

const conversationDemoMode = () => cvlClientDev.convPreview !== '';

/** The messaging module: the conversations, the contact book in their place, or the profile editor over them. */
export function ConversationPage() {
  const ready = useConversationsReady();
  const [selectedId, setSelectedId] = useState<string | null>(null);
  /** Each request for the book opens it anew, on its tab. */
  const [book, setBook] = useState<{ tab: ContactsTab; opening: number } | null>(null);
  const [editor, setEditor] = useState<ProfileMode | null>(null);
  // Kept here and not in the workspace, which mounts anew after the book or a pause in readiness
  // and would then announce onboarding again.
  const onboardingShown = useRef(false);
  const page = useRef<HTMLDivElement>(null);

  // Any target other than the book closes it. The opening number serves as the key of the contacts
  // screen: a second request while the book is open turns 1 into 2, which mounts the screen anew
  // so that its initial tab counts again.
  const go = useCallback((target: ConversationTarget) => {
    if (target.kind === 'conversation') setSelectedId(target.conversationId);
    setBook((last) =>
      target.kind === 'contacts' ? { tab: target.tab, opening: (last?.opening ?? 0) + 1 } : null,
    );
  }, []);
  useConversationTarget(go);
  // Picks up a target that was set before this page mounted. As a layout effect it runs before the
  // browser paints, so the plain list doesn't flash up first.
  useLayoutEffect(() => {
    const target = takeConversationTarget();
    if (target) go(target);
  }, [go]);

  // Back from the book or the editor, the keyboard goes on at the button that leads there.
  const away = book ? 'conv-open-contacts' : editor && 'conv-self';
  // Holds the value of the previous commit, so the effect can tell a return from a first drawing.
  // The values double as test ids in the selector below; renaming one of those breaks the way back
  // for the keyboard.
  const cameFrom = useRef(away);
  useLayoutEffect(() => {
    if (!away && cameFrom.current && isFocusLost()) {
      page.current?.querySelector<HTMLElement>(`[data-testid="${cameFrom.current}"]`)?.focus();
    }
    cameFrom.current = away;
  }, [away]);

  function onboard() {
    // With an editor already open the flag stays unset, so a later call can still show the
    // onboarding.
    if (onboardingShown.current || editor) return;
    onboardingShown.current = true;
    setEditor('onboarding');
  }

  const openContacts = () => go({ kind: 'contacts', tab: 'contacts' });

  function content() {
    // Comes before the readiness check, so the sample needs no ready conversations.
    if (conversationDemoMode()) return <SampleChat />;
    if (!ready) return <ConversationGate />;
    return (
      <ConversationWorkspace
        selectedId={selectedId}
        onSelect={setSelectedId}
        suspended={editor !== null}
        onEditProfile={() => setEditor('edit')}
        onOpenContacts={openContacts}
        onOnboarding={onboard}
      />
    );
  }

  // What was typed into the editor isn't thrown away for a notice: the book waits until it is closed.
  if (book && !editor) {
    return (
      <div className="cvl-conv-page__sheet">
        <ContactsScreen
          key={book.opening}
          initialTab={book.tab}
          onBack={() => setBook(null)}
          onOpenConversation={(conversationId) => go({ kind: 'conversation', conversationId })}
        />
      </div>
    );
  }
  return (
    <div ref={page} className="cvl-conv-page">
      <PageFrame
        fill={ready || conversationDemoMode()}
        inert={editor !== null}
        title={lookup('nav.v12.messaging')}
        data-testid="conv-page"
        actions={
          <Button
            variant="soft"
            leftIcon={<ContactsIcon />}
            onClick={openContacts}
            data-testid="conv-open-contacts"
          >
            {lookup('conv.contacts.title')}
          </Button>
        }
      >
        {content()}
      </PageFrame>
      {editor && (
        <div className="cvl-conv-page__sheet">
          <ProfileScreen mode={editor} onClose={() => setEditor(null)} />
        </div>
      )}
    </div>
  );
}
