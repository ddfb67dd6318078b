import { lookup, type TextKey } from '@corvel/i18n';
import { type ComponentProps, type FormEvent, type ReactNode, useId } from 'react';
import { Alert, CircularProgress, PageCard, PageSection, type StatusTone } from '../../kit';
import { reveal } from '../../lib/reveal';
import './layout.css';

/** What one item of the list shows: its sections, one under the other. */
export function SettingsItem(props: ComponentProps<'div'>) {
  return <div {...props} className="cvl-settings-item" />;
}

export function SettingsCard(props: ComponentProps<'div'>) {
  return <PageCard {...props} className="cvl-settings-card" />;
}

export interface SettingsSectionProps extends ComponentProps<'section'> {
  titleKey: TextKey;
}

/** A heading over one card. */
export function SettingsSection({ titleKey, children, ...rest }: SettingsSectionProps) {
  return (
    <PageSection {...rest} title={lookup(titleKey)}>
      <SettingsCard>{children}</SettingsCard>
    </PageSection>
  );
}

export interface HardwareSectionProps extends SettingsSectionProps {
  phase: string;
  /** For what can't be undone. */
  danger?: boolean;
  /** Stands at the foot of another section's card. */
  nested?: boolean;
}

/** Something that is done to the card, step by step. */
export function HardwareSection({ phase, danger = false, nested = false, ...section }: HardwareSectionProps) {
  const heading = useId();
  if (!nested) return <SettingsSection {...section} data-phase={phase} data-danger={danger} />;
  const { titleKey, children, ...rest } = section;
  return (
    <section {...rest} className="cvl-settings-nested" aria-labelledby={heading} data-phase={phase}>
      <h3 id={heading}>{lookup(titleKey)}</h3>
      {children}
    </section>
  );
}

export interface SettingRowProps {
  icon?: ReactNode;
  /** Of the icon. */
  tone?: StatusTone;
  action?: ReactNode;
  children: ReactNode;
}

/** Lines of text, and at their right what can be done about them. */
export function SettingRow({ icon, tone = 'neutral', action, children }: SettingRowProps) {
  return (
    <div className="cvl-setting-row">
      {icon && (
        <span className="cvl-setting-row__icon" data-tone={tone} aria-hidden="true">
          {icon}
        </span>
      )}
      <div className="cvl-setting-row__text">{children}</div>
      {action && <div className="cvl-setting-row__action">{action}</div>}
    </div>
  );
}

/** The one line that matters in a row. */
export function Lead(props: ComponentProps<'p'>) {
  return <p {...props} className="cvl-settings-lead" />;
}

/** What explains. */
export function Note(props: ComponentProps<'p'>) {
  return <p {...props} className="cvl-settings-note" />;
}

export interface StatusLineProps extends ComponentProps<'p'> {
  tone: StatusTone;
  /** A spinner of this size in the dot's place. */
  spinner?: number;
}

export function StatusLine({ tone, spinner, children, ...rest }: StatusLineProps) {
  return (
    <p {...rest} className="cvl-settings-status" data-tone={tone}>
      {spinner ? <CircularProgress size={spinner} /> : <span className="cvl-settings-status__dot" />}
      <span>{children}</span>
    </p>
  );
}

export function Facts(props: ComponentProps<'dl'>) {
  return <dl {...props} className="cvl-settings-facts" />;
}

export function Fact({ label, value, testId }: { label: string; value: ReactNode; testId?: string }) {
  return (
    <div>
      <dt>{label}</dt>
      <dd data-testid={testId}>{value}</dd>
    </div>
  );
}

export function SettingsForm({ onSubmit, children }: { onSubmit: () => void; children: ReactNode }) {
  function submit(event: FormEvent) {
    event.preventDefault();
    onSubmit();
  }
  return (
    <form className="cvl-settings-form" autoComplete="off" noValidate onSubmit={submit}>
      {children}
    </form>
  );
}

/** "Cancel" is seen first everywhere. `confirmFirst`: it is written last, so that the Tab key comes to it last. */
export function Actions({ confirmFirst = false, children }: { confirmFirst?: boolean; children: ReactNode }) {
  return (
    <div className="cvl-settings-actions" data-confirm-first={confirmFirst}>
      {children}
    </div>
  );
}

/** Why the last try failed, if it did. */
export function Failure({ error }: { error: TextKey | undefined }) {
  if (error === undefined) return null;
  return (
    <Alert ref={reveal} severity="error">
      {lookup(error)}
    </Alert>
  );
}
