import type { TextKey } from '@corvel/i18n';
import type { ComponentProps, ComponentType, ReactNode } from 'react';
import {
  Button,
  type ButtonProps,
  CircularProgress,
  type GlyphProps,
  LongWait,
  type StatusTone,
} from '../kit';
import { useArrival } from '../lib/use-arrival';
import './step-page.css';

/** Stands for a label or a phone number that isn't known. */
export const EMPTY_LABEL = '—';

export interface StepPageProps extends ComponentProps<'section'> {
  title: string;
  description?: ReactNode;
  /** In the figure beside the text. */
  glyph: ComponentType<GlyphProps>;
  tone?: StatusTone;
  /** Work is under way: the figure's rings move. */
  working?: boolean;
  /** The title is itself what is waited for, and has a spinner. */
  waiting?: boolean;
  /** The next step first. */
  actions?: ReactNode;
  /** The way back, under the card. */
  footer?: ReactNode;
}

/**
 * One page of setup or data recovery. Each title is a page of its own: it starts at its top, and has the focus on the
 * title unless a field or a button has asked for it.
 */
export function StepPage({
  title,
  description,
  glyph: Glyph,
  tone = 'primary',
  waiting = false,
  working = waiting,
  actions,
  footer,
  children,
  ...rest
}: StepPageProps) {
  const arrival = useArrival(title);
  return (
    <section {...rest} className="cvl-step">
      <div className="cvl-step__card">
        <div
          className="cvl-step__figure"
          data-tone={tone}
          data-working={working}
          data-testid="activation-figure"
        >
          <div className="cvl-step__glyph">
            <Glyph />
          </div>
        </div>
        <div key={title} className="cvl-step__body">
          <div {...arrival} role={waiting ? 'status' : undefined}>
            <h1 className="cvl-step__title">
              {waiting && <CircularProgress size={22} />}
              {title}
            </h1>
            {description && <p className="cvl-step__description">{description}</p>}
          </div>
          {children}
          {actions && <div className="cvl-step__actions">{actions}</div>}
        </div>
      </div>
      {footer && <div className="cvl-step__footer">{footer}</div>}
    </section>
  );
}

/** Leads to another page, where the second click of a double click would press whatever has come under the pointer. */
const StepButton = ({ onClick, ...rest }: ButtonProps) => (
  <Button {...rest} onClick={(event) => event.detail < 2 && onClick?.(event)} />
);

export const MainAction = (props: ButtonProps) => (
  <StepButton autoFocus variant="filled" size="lg" {...props} />
);

export const OtherAction = (props: ButtonProps) => <StepButton variant="outline" size="lg" {...props} />;

export const WayBack = (props: ButtonProps) => <StepButton className="cvl-step__way-back" {...props} />;

interface StatusLineProps extends ComponentProps<'div'> {
  text: string;
  hint?: string | undefined;
  /** Why it can take longer. */
  longWait?: TextKey | undefined;
  /** In the spinner's place, where it is the user who is waited for. */
  mark?: ReactNode;
  tone?: StatusTone;
}

/** What is going on just now. Changes are read out. */
export function StatusLine({ text, hint, longWait, mark, tone = 'primary', ...rest }: StatusLineProps) {
  return (
    <div {...rest} role="status" className="cvl-step-status" data-tone={tone}>
      <span className="cvl-step-status__mark">{mark ?? <CircularProgress size={20} />}</span>
      <div>
        <p className="cvl-step-status__text">{text}</p>
        {hint && <p className="cvl-step-status__hint">{hint}</p>}
        {longWait && <LongWait text={longWait} />}
      </div>
    </div>
  );
}
