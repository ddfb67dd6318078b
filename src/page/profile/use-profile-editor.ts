/*
 * Runs the profile editor from the first read through editing to saving, checking an uncertain
 * save, postponing or leaving. One state object holds what the cards draw, and awaited work passes
 * through latest, so that only the newest piece of work reports back. A save ends by closing, with
 * an error to show, or in saveUnknown, which blocks further saves until a check settles it. The
 * caller supplies close, which is called for each way out.
 */
import type { TextKey } from '@corvel/i18n';
import { useEffect, useEffectEvent, useRef, useState } from 'react';
import type { AvatarChange, MyProfileView, ProfileField } from '#shared/profile';
import { type Severity, useTell } from '../kit';
import { type AvatarProblem, checkAvatarFile, normalizeAvatarImage } from './avatar-image';
import {
  type FieldErrors,
  fieldErrorsOf,
  isChanged,
  type ProfileForm,
  profileFieldError,
  profileFormOf,
} from './profile-form';

/**
 * In onboarding the editor closes if nothing is pending any more, and leaving postpones. In edit,
 * leaving asks first if there are changes.
 */
export type ProfileMode = 'edit' | 'onboarding';

interface Notice {
  severity: Severity;
  text: TextKey;
}

interface EditorState {
  phase: 'loading' | 'failed' | 'ready';
  profile: MyProfileView | null;
  form: ProfileForm;
  avatar: AvatarChange;
  fieldErrors: FieldErrors;
  avatarError: AvatarProblem | null;
  notice: Notice | null;
  /**
   * Names the running work so that the matching button can show it; null means idle. Loading is
   * told by phase instead.
   */
  busy: 'avatar' | 'save' | 'check' | 'defer' | null;
  /** A save waits for its check; until then nothing can be changed or saved. */
  saveUnknown: boolean;
  leaving: boolean;
}

const KEEP: AvatarChange = { action: 'keep' };
const UNKNOWN: Notice = { severity: 'warning', text: 'conv.profile.unknown' };
const CONFLICT: Notice = { severity: 'error', text: 'conv.profile.conflict' };
const NOT_SAVED: Notice = { severity: 'error', text: 'conv.profile.not-saved' };

const INITIAL: EditorState = {
  phase: 'loading',
  profile: null,
  form: profileFormOf(null),
  avatar: KEEP,
  fieldErrors: {},
  avatarError: null,
  notice: null,
  busy: null,
  saveUnknown: false,
  leaving: false,
};

export type ProfileEditor = ReturnType<typeof useProfileEditor>;

/** The own profile as it is being edited, and everything that can be done with it. */
export function useProfileEditor(mode: ProfileMode, close: () => void) {
  const { conversation } = cvlClient;
  const tell = useTell();
  const [state, setState] = useState(INITIAL);
  // Merges into the latest state, not the one of this render, so a step after an await does not
  // undo what was typed meanwhile.
  const set = (change: Partial<EditorState>) => setState((last) => ({ ...last, ...change }));
  // Counts what was begun: only the latest is answered, and nothing once the editor has gone.
  const turn = useRef(0);

  // If a save takes number 3 and a load then takes 4, the save's answer comes back as null, and
  // the caller must stop there. Work must therefore not resolve to null itself, and callers turn
  // rejections into values first, because a rejection would pass straight through.
  async function latest<Value>(work: Promise<Value>): Promise<Value | null> {
    const mine = ++turn.current;
    const value = await work;
    return mine === turn.current ? value : null;
  }

  /** A quiet load keeps what the user has entered. */
  async function load({ quiet = false } = {}) {
    if (!quiet) set({ phase: 'loading' });
    const read = await latest(conversation.myProfile().catch(() => ({ ok: false }) as const));
    if (read === null) return;
    // After a failed quiet load the form and its notice stay as they are.
    if (!read.ok) return quiet ? undefined : set({ phase: 'failed' });
    if (mode === 'onboarding' && read.onboarding !== 'pending') return close();
    const { profile, saveUnknown } = read;
    // The profile is replaced even by a quiet load, so the draft is from then on compared with
    // what is saved now. The notice is touched only for an uncertain save, which lets a conflict
    // notice outlast the reload.
    set({
      phase: 'ready',
      profile,
      saveUnknown,
      ...(saveUnknown && { notice: UNKNOWN }),
      ...(!quiet && { form: profileFormOf(profile), avatar: KEEP }),
    });
  }

  const begin = useEffectEvent(load);
  useEffect(() => {
    void begin();
    return () => void turn.current++;
  }, []);

  async function takePicture(picture: Promise<Blob>) {
    set({ avatarError: null, busy: 'avatar' });
    // One catch covers the fetch, the reading and the conversion. Failure is false because null
    // already means superseded.
    const data = await latest(picture.then(normalizeAvatarImage).catch(() => false as const));
    if (data === null) return;
    set(data ? { busy: null, avatar: { action: 'set', data } } : { busy: null, avatarError: 'unreadable' });
  }

  function saved() {
    tell('success', 'conv.profile.saved');
    close();
  }

  function conflicted() {
    set({ notice: CONFLICT });
    void load({ quiet: true });
  }

  async function save() {
    if (state.busy || state.saveUnknown) return;
    const fieldErrors = fieldErrorsOf(state.form);
    set({ fieldErrors });
    if (Object.keys(fieldErrors).length > 0) return;
    set({ notice: null, busy: 'save' });
    // A rejected call does not prove that nothing was saved, so it counts as unknown and leads to
    // a check.
    const result = await latest(
      conversation
        .saveProfile({ ...state.form, avatar: state.avatar })
        .catch(() => ({ state: 'unknown' }) as const),
    );
    if (result === null) return;
    // React batches this with the set that follows, so the form sees the idle state and the error
    // in one render and can focus the right field.
    set({ busy: null });
    if (result.state === 'saved') return saved();
    if (result.state === 'unknown') return set({ saveUnknown: true, notice: UNKNOWN });
    const { reason, field } = result;
    if (reason === 'not-ready') return close();
    // Comes before the other reasons, since the picture has no text field to carry the error. The
    // choice falls back to the saved picture.
    if (field === 'avatar') return set({ avatar: KEEP, avatarError: 'unreadable' });
    if (reason === 'conflict') return conflicted();
    if (reason === 'not-saved' || !field) return set({ notice: NOT_SAVED });
    set({ fieldErrors: { [field]: profileFieldError(field, reason) } });
  }

  async function check() {
    if (state.busy) return;
    set({ busy: 'check' });
    const result = await latest(conversation.checkProfileSave().catch(() => ({ state: 'unknown' }) as const));
    if (result === null) return;
    set({ busy: null, saveUnknown: result.state === 'unknown' });
    switch (result.state) {
      case 'saved':
        return saved();
      case 'unknown':
        return set({ notice: UNKNOWN });
      case 'conflict':
        return conflicted();
      case 'not-saved':
        return set({ notice: NOT_SAVED });
      case 'failed':
        return result.reason === 'not-ready' ? close() : set({ notice: null });
    }
  }

  // Closes whether or not the postponing worked; a failure other than 'not-ready' is told in a
  // warning first.
  async function postpone() {
    set({ busy: 'defer' });
    const result = await latest(
      conversation.deferOnboarding().catch(() => ({ state: 'failed', reason: 'failed' }) as const),
    );
    if (result === null) return;
    if (result.state === 'failed' && result.reason !== 'not-ready') {
      tell('warning', 'conv.profile.defer-failed');
    }
    close();
  }

  function leave() {
    const { busy, phase, profile, form, avatar } = state;
    if (busy) return;
    if (phase !== 'ready' || profile === null) close();
    else if (mode === 'onboarding') void postpone();
    else if (isChanged(profile, form, avatar)) set({ leaving: true });
    else close();
  }

  return {
    ...state,
    mode,
    save,
    check,
    leave,
    retry: () => void load(),
    stay: () => set({ leaving: false }),
    discard: close,
    // Typing clears the error of this field and leaves those of the others.
    edit(field: ProfileField, text: string) {
      setState((last) => {
        const { [field]: _mended, ...fieldErrors } = last.fieldErrors;
        return { ...last, form: { ...last.form, [field]: text }, fieldErrors };
      });
    },
    upload(file: File) {
      const avatarError = checkAvatarFile(file);
      if (avatarError) set({ avatarError });
      else void takePicture(Promise.resolve(file));
    },
    takePreset: (url: string) => void takePicture(fetch(url).then((response) => response.blob())),
    // Where no picture is saved, this merely drops one that was just chosen and counts as no
    // change.
    removeAvatar: () =>
      set({ avatarError: null, avatar: state.profile?.avatar ? { action: 'remove' } : KEEP }),
  };
}
