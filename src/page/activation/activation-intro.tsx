import { lookup } from '@corvel/i18n';
import { Button, ComputerIcon, DriveIcon, PinPadIcon, PlugDuotoneIcon } from '../kit';
import { MainAction } from '../onboard';
import './activation.css';
import { CardPicture } from './card-picture';

const ACTIVATION_STAGES = [
  {
    id: 'detect',
    title: 'activation.stage.detect',
    description: 'activation.intro.detect-desc',
    Glyph: PlugDuotoneIcon,
  },
  { id: 'pin', title: 'activation.stage.pin', description: 'activation.intro.pin-desc', Glyph: PinPadIcon },
  {
    id: 'confirm',
    title: 'activation.stage.confirm',
    description: 'activation.intro.confirm-desc',
    Glyph: ComputerIcon,
  },
  {
    id: 'activate',
    title: 'activation.stage.activate',
    description: 'activation.intro.activate-desc',
    Glyph: DriveIcon,
  },
] as const;

export interface ActivationIntroProps {
  onStart: () => void;
  onLater?: (() => void) | undefined;
}

/** What setup is going to do, before it does anything. */
export function ActivationIntro({ onStart, onLater }: ActivationIntroProps) {
  return (
    <section className="cvl-intro" data-testid="activation-intro">
      <CardPicture className="cvl-intro__picture" />
      <header>
        <h1 className="cvl-intro__title">{lookup('activation.intro.title')}</h1>
        <p className="cvl-step__description">{lookup('activation.intro.desc')}</p>
      </header>
      <ol className="cvl-intro__stages" aria-label={lookup('activation.intro.stages')}>
        {ACTIVATION_STAGES.map(({ id, title, description, Glyph }, index) => (
          <li key={id} className="cvl-intro__stage" data-testid={`activation-stage-${id}`}>
            <Glyph className="cvl-intro__glyph" />
            <span className="cvl-intro__number" aria-hidden="true">
              {String(index + 1).padStart(2, '0')}
            </span>
            <h2 className="cvl-intro__name">{lookup(title)}</h2>
            <p className="cvl-intro__about">{lookup(description)}</p>
          </li>
        ))}
      </ol>
      <div className="cvl-intro__actions">
        <MainAction onClick={onStart} data-testid="activation-start">
          {lookup('activation.action.start')}
        </MainAction>
        {onLater && (
          <Button onClick={onLater} data-testid="activation-later">
            {lookup('activation.action.later')}
          </Button>
        )}
      </div>
    </section>
  );
}
