/** What the pages are made of that take a file in or put a copy out, step by step. */

import { lookup, type TextKey } from '@corvel/i18n';
import type { FormEvent, ReactNode } from 'react';
import type { FolderOption } from '#shared/vault';
import {
  LongWait,
  OutlineInput,
  type OutlineInputProps,
  PageFrame,
  type PageFrameProps,
  type SelectOption,
  StatusCard,
  type StatusTone,
  Verbatim,
} from '../kit';
import { reveal } from '../lib/reveal';
import { useArrival } from '../lib/use-arrival';
import './flow-parts.css';

export interface FlowPageProps extends PageFrameProps {
  stage: string;
  /** The same for stages that show the same form, where nothing should move. */
  place?: string;
}

/** With each new `stage` the page starts at its top, and the keyboard at the next step. */
export function FlowPage({ stage, place = stage, children, ...frame }: FlowPageProps) {
  const arrival = useArrival(place);
  return (
    <PageFrame {...frame} {...arrival} className="cvl-flow" data-state={stage}>
      {children}
    </PageFrame>
  );
}

export interface FlowFormProps {
  onSubmit: () => void;
  /** The submit button comes last. */
  buttons: ReactNode;
  children: ReactNode;
}

/** What is about to happen, on paper, above the buttons that confirm or leave it. */
export function FlowForm({ onSubmit, buttons, children }: FlowFormProps) {
  function submit(event: FormEvent) {
    event.preventDefault();
    onSubmit();
  }
  return (
    <form className="cvl-page-card cvl-flow__form" noValidate onSubmit={submit}>
      {children}
      <div className="cvl-flow__buttons">{buttons}</div>
    </form>
  );
}

export interface FlowWaitProps {
  title: TextKey;
  description?: string;
  state: string;
  icon: ReactNode;
  children?: ReactNode;
}

/** A step that waits: for a system dialog, for the drive or for a job. */
export function FlowWait({ title, children, ...rest }: FlowWaitProps) {
  return (
    <StatusCard {...rest} busy title={lookup(title)}>
      {title === 'space.state.opening.title' && <LongWait text="space.opening.long" />}
      {children}
    </StatusCard>
  );
}

export interface FlowView {
  title: TextKey;
  desc?: TextKey;
  tone: StatusTone;
}

export interface FlowResultProps {
  view: FlowView;
  state: string;
  icon: ReactNode;
  action?: { label: TextKey; onClick: () => void; loading?: boolean };
  /** Lesser buttons, beside the action. */
  children?: ReactNode;
}

/** How the work ended, and the ways on. */
export function FlowResult({ view: { title, desc, tone }, state, icon, action, children }: FlowResultProps) {
  return (
    <StatusCard
      className="cvl-flow__result"
      state={state}
      tone={tone}
      icon={icon}
      title={lookup(title)}
      description={desc && lookup(desc)}
      action={action && { ...action, label: lookup(action.label) }}
    >
      {children}
    </StatusCard>
  );
}

/** As a field's `helperText`: it is read out, and brought into view. */
export function FieldError({ text }: { text: TextKey }) {
  return (
    <span ref={reveal} role="alert">
      {lookup(text)}
    </span>
  );
}

/** A file's name, with the extension that stays as it is behind it. */
export function FileNameField({ extension, ...rest }: OutlineInputProps & { extension: string }) {
  const suffix = extension && <Verbatim className="cvl-flow__suffix">{`.${extension}`}</Verbatim>;
  return <OutlineInput autoComplete="off" rightIcon={suffix || undefined} {...rest} />;
}

/** In a choice of folders, the top level. */
export const ROOT_FOLDER_OPTION = '';

export function folderOptions(folders: readonly FolderOption[]): SelectOption[] {
  return [
    { value: ROOT_FOLDER_OPTION, label: lookup('assets.folder.root') },
    ...folders.map(({ id, name, depth }) => ({ value: id, label: name, depth })),
  ];
}
