/*
 * Draws a numbered row of steps as an ordered list. One number, `activeStep`, decides how each
 * step looks, so nothing is stored here and the owner moves the row on by passing a new number.
 */
import { Fragment } from 'react';
import { CheckIcon } from '../../kit';
import { classNames } from '../../lib/class-names';
import './stepper.css';

/**
 * `label` also serves as the React key, so the labels within one row must differ.
 */
export interface StepperStep {
  label: string;
  /** A second, smaller line. */
  optional?: string | null;
}

export interface StepperProps {
  steps: readonly StepperStep[];
  /** As many as there are steps when all are done. */
  activeStep: number;
  ariaLabel: string;
  className?: string;
}

export function Stepper({ steps, activeStep, ariaLabel, className }: StepperProps) {
  // A connector stands before each step except the first, so three steps get two of them. They are
  // hidden from assistive technology.
  return (
    <ol className={classNames('cvl-stepper', className)} aria-label={ariaLabel} data-testid="stepper">
      {steps.map(({ label, optional }, index) => {
        // With `activeStep` 1 and two steps, index 0 is completed and index 1 active. With
        // `activeStep` 2 both are completed.
        const state = index < activeStep ? 'completed' : index === activeStep ? 'active' : 'pending';
        return (
          <Fragment key={label}>
            {index > 0 && <li className="cvl-stepper__connector" aria-hidden="true" />}
            <li
              className="cvl-stepper__step"
              data-state={state}
              aria-current={state === 'active' ? 'step' : undefined}
              data-testid={`stepper-step-${index}`}
            >
              <span className="cvl-stepper__icon" data-testid={`stepper-icon-${index}`}>
                {state === 'completed' ? <CheckIcon width={16} height={16} /> : index + 1}
              </span>
              <span>
                {label}
                {optional != null && <span className="cvl-stepper__optional">{optional}</span>}
              </span>
            </li>
          </Fragment>
        );
      })}
    </ol>
  );
}
