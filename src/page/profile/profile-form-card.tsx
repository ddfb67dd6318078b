/*
 * Draws the text fields, notice and buttons of the profile editor from the editor object it is
 * given, and hands typed text straight back to it, so no draft is kept here. The submit button has
 * two roles: it saves, or, while an earlier save has no known outcome, it checks that save. The
 * form element and a flag for a recent submit are held locally, and together they steer the focus
 * once the work has ended.
 */
import { lookup } from '@corvel/i18n';
import { type FormEvent, useLayoutEffect, useRef } from 'react';
import { Alert, Button, OutlineInput } from '../kit';
import { reveal } from '../lib/reveal';
import { isFocusLost } from '../lib/use-arrival';
import { PROFILE_FIELDS } from './profile-form';
import type { ProfileEditor } from './use-profile-editor';

export function ProfileFormCard({ editor }: { editor: ProfileEditor }) {
  const { mode, form, fieldErrors, notice, busy, saveUnknown } = editor;
  const element = useRef<HTMLFormElement>(null);
  // A ref rather than state, because it only leaves a mark for the layout effect and should not
  // cause a render itself.
  const submitted = useRef(false);
  // Serves both as the name of the editor method that submit calls and as the busy value at which
  // the button shows its progress, so the two sets of names must agree.
  const main = saveUnknown ? 'check' : 'save';

  // After a refusal the keyboard goes on at the field to mend, or else at the button.
  useLayoutEffect(() => {
    // This runs after each render but acts once per submit, when nothing is busy. If a field fails
    // the local check, save never becomes busy, and the render that brings the errors is the one
    // that moves the focus.
    if (!submitted.current || busy) return;
    submitted.current = false;
    const next = (selector: string) => element.current?.querySelector<HTMLElement>(selector);
    // A focused button that gets disabled may keep or lose the focus depending on the browser, so
    // both count as dropped. Without an invalid field, focus that the user has moved elsewhere
    // stays there.
    const dropped = isFocusLost() || document.activeElement?.matches(':disabled');
    (next('[aria-invalid]') ?? (dropped ? next('[type="submit"]') : null))?.focus();
  });

  function submit(event: FormEvent) {
    event.preventDefault();
    submitted.current = true;
    void editor[main]();
  }

  return (
    <form ref={element} className="cvl-page-card cvl-profile__form" noValidate onSubmit={submit}>
      <div className="cvl-profile__fields">
        {PROFILE_FIELDS.map(({ field, label, testId }) => (
          <OutlineInput
            key={field}
            label={lookup(label)}
            value={form[field]}
            autoComplete="off"
            required={field === 'displayName'}
            disabled={busy !== null || saveUnknown}
            error={field in fieldErrors}
            helperText={fieldErrors[field]}
            onChange={({ target }) => editor.edit(field, target.value)}
            data-testid={testId}
          />
        ))}
      </div>
      {mode === 'edit' && <p className="cvl-profile__hint">{lookup('conv.profile.scope')}</p>}
      {notice && (
        <Alert key={notice.text} ref={reveal} severity={notice.severity} data-testid="profile-notice">
          {lookup(notice.text)}
        </Alert>
      )}
      <div className="cvl-profile__buttons">
        <Button
          disabled={busy !== null}
          loading={busy === 'defer'}
          onClick={editor.leave}
          data-testid="profile-leave"
        >
          {lookup(mode === 'onboarding' ? 'conv.profile.later' : 'conv.profile.cancel')}
        </Button>
        <Button
          type="submit"
          variant="filled"
          disabled={busy !== null}
          loading={busy === main}
          data-testid={saveUnknown ? 'profile-check' : 'profile-save'}
        >
          {lookup(saveUnknown ? 'conv.profile.check' : 'conv.profile.save')}
        </Button>
      </div>
    </form>
  );
}
