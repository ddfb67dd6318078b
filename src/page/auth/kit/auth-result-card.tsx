/*
 * Draws a closing card from a heading with a figure, an optional row of finished steps and a
 * single full-width button. It keeps no state: texts and icon come from the owner, and a press of
 * the button just calls back to it.
 */
import { type ReactNode, useEffect, useRef } from 'react';
import { Button } from '../../kit';
import { AuthHeader } from './auth-header';
import './auth-result-card.css';
import { Stepper, type StepperStep } from './stepper';

export interface AuthResultCardProps {
  tone: 'success' | 'warning';
  icon: ReactNode;
  title: ReactNode;
  hint?: ReactNode;
  /** Steps that led here, all shown as done. */
  steps?: readonly StepperStep[];
  stepsLabel?: string;
  actionLabel: string;
  onAction: () => void;
  testId: string;
  actionTestId: string;
}

/** The end of a flow: what came of it, and the one way on. */
export function AuthResultCard({
  tone,
  icon,
  title,
  hint,
  steps,
  stepsLabel = '',
  actionLabel,
  onAction,
  testId,
  actionTestId,
}: AuthResultCardProps) {
  const action = useRef<HTMLButtonElement>(null);
  // The empty dependency list ties this to mounting, so a later render of the parent does not pull
  // the focus back to the button.
  useEffect(() => action.current?.focus(), []);
  const figure = (
    <div className="cvl-auth-result__figure" data-testid="register-result-figure">
      {icon}
    </div>
  );
  // Passing the number of steps as `activeStep` puts each index below it. With two steps, 0 and 1
  // are both less than 2, so both are drawn as completed and none as active.
  return (
    <div className="cvl-auth-result" data-tone={tone} data-testid={testId}>
      <AuthHeader title={title} hint={hint} figure={figure} />
      {steps && <Stepper steps={steps} activeStep={steps.length} ariaLabel={stepsLabel} />}
      <Button variant="filled" fullWidth ref={action} data-testid={actionTestId} onClick={onAction}>
        {actionLabel}
      </Button>
    </div>
  );
}

export const TwoLineTitle = ({ first, second }: { first: string; second: string }) => (
  <>
    <span className="cvl-auth-result__line">{first}</span>
    <span className="cvl-auth-result__line">{second}</span>
  </>
);
