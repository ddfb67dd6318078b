/*
 * Offers two cards to pick a file's source from: this computer, which can always be chosen, and
 * the encrypted space, which depends on its status. `spaceSourceChoice` turns the status into a
 * choice or nothing, and that one value settles both the description of the space card and whether
 * it can be clicked. The caller supplies the text keys and gets the choice through `onChoose`;
 * opening the space or a file dialog is left to it.
 */
import { lookup, type TextKey } from '@corvel/i18n';
import type { SpaceStatus } from '#shared/space';
import { spaceSourceChoice } from '../../lib/space-source-choice';
import { Alert } from '../alert/alert';
import { ComputerIcon, WorkspaceModuleIcon } from '../icons';
import { SPACE_STATE_TEXTS, spaceStatusToView } from '../status-card';
import { SourceCard } from './source-card';
import './source-chooser.css';

/** This computer, the open encrypted space, or the space that has to be opened first. */
export type SourceChoice = 'local' | 'space' | 'space-open';

export interface SourceChooserTexts {
  localTitle: TextKey;
  localDesc: TextKey;
  spaceTitle: TextKey;
  spaceOpenDesc: TextKey;
  spaceClosedDesc: TextKey;
  note?: TextKey;
}

export interface SourceChooserProps {
  space: SpaceStatus;
  texts: SourceChooserTexts;
  onChoose: (choice: SourceChoice) => void;
  /**
   * Gives the container its test id with an "s" added, and the cards theirs with "-local" and
   * "-space".
   */
  testIdPrefix: string;
}

export function SourceChooser({ space, texts, onChoose, testIdPrefix }: SourceChooserProps) {
  const choice = spaceSourceChoice(space);
  return (
    <>
      <div className="cvl-source-chooser" data-testid={`${testIdPrefix}s`}>
        <SourceCard
          icon={<ComputerIcon />}
          title={lookup(texts.localTitle)}
          desc={lookup(texts.localDesc)}
          onClick={() => onChoose('local')}
          testId={`${testIdPrefix}-local`}
        />
        <SourceCard
          icon={<WorkspaceModuleIcon size={40} />}
          title={lookup(texts.spaceTitle)}
          desc={lookup(spaceDescription(space, choice, texts))}
          onClick={choice ? () => onChoose(choice) : undefined}
          testId={`${testIdPrefix}-space`}
        />
      </div>
      {texts.note && (
        <Alert severity="info" role="note" className="cvl-source-chooser__note">
          {lookup(texts.note)}
        </Alert>
      )}
    </>
  );
}

function spaceDescription(
  space: SpaceStatus,
  choice: ReturnType<typeof spaceSourceChoice>,
  texts: SourceChooserTexts,
): TextKey {
  if (choice === 'space') return texts.spaceOpenDesc;
  if (choice === 'space-open') return texts.spaceClosedDesc;
  // With no choice the card is disabled, and the title of the space's state serves as the reason:
  // 'opening' gives the text of 'space.state.opening.title'.
  return SPACE_STATE_TEXTS[spaceStatusToView(space).state].title;
}
