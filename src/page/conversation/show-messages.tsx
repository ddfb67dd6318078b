import { lookup, type TextKey } from '@corvel/i18n';
// biome-ignore lint/style/noRestrictedImports: for tests only, and never ships
import { act, fireEvent, screen } from '@testing-library/react';
import type { ReactNode } from 'react';
import { SnackbarStack } from '../kit';
import type { Answers } from '../runtime/bridge-stand-in';
import { showScreen } from '../runtime/show-screen';
import { SAMPLE_CONVERSATIONS } from './sample-conversations';

/** For tests: a screen over the sample conversations, with the messages that it shows. */
export const showMessages = (content: ReactNode, answers: Answers = {}) =>
  showScreen(<SnackbarStack>{content}</SnackbarStack>, { ...SAMPLE_CONVERSATIONS, ...answers });

/** Each settles once the answers that come at once are drawn. */
export const press = (testId: string, index = 0) =>
  act(async () => void fireEvent.click(screen.getAllByTestId(testId)[index]!));

export const fill = (testId: string, value: string) =>
  act(async () => void fireEvent.change(screen.getByTestId(testId), { target: { value } }));

export const shows = (text: TextKey): boolean => document.body.textContent.includes(lookup(text));
