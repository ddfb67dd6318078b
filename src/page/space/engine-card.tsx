/*
 * Draws the card about the engine behind the drive: fixed texts, the facts that are confirmed at
 * the moment, and details that a button unfolds. The facts arrive as a prop and are taken as they
 * are. The one thing the card remembers itself is whether the details are unfolded.
 */
import { lookup } from '@corvel/i18n';
import { useId, useState } from 'react';
import { Button, CheckIcon, ChevronDownIcon, PageCard, type SpaceView, StrokeIcon } from '../kit';

const EngineChipIcon = () => (
  <StrokeIcon size={28} strokeWidth={1.5}>
    <rect x="4.5" y="4.5" width="15" height="15" rx="3.5" />
    <g opacity=".5">
      <rect x="7.5" y="7.5" width="9" height="9" rx="2" />
      <path d="M8.5 2v2.5M12 2v2.5M15.5 2v2.5M8.5 19.5V22M12 19.5V22M15.5 19.5V22M2 8.5h2.5M2 12h2.5M2 15.5h2.5M19.5 8.5H22M19.5 12H22M19.5 15.5H22" />
    </g>
    <path d="m12.5 10-1.5 2h2l-1.5 2" />
  </StrokeIcon>
);

/** What the card does for the drive, and what of that is confirmed now. */
export function EngineCard({ facts }: { facts: SpaceView['facts'] }) {
  // Not stored anywhere else, so a newly mounted card starts folded.
  const [expanded, setExpanded] = useState(false);
  // Generated, so the link from the button to its details holds even with several of these cards
  // on a page. The details stay in the document while folded and are just hidden, so aria-controls
  // has a target in both states.
  const details = useId();
  // A fact that is false drops out: with verified true and opened false one text is left, and with
  // both false the section goes, heading included. The translated texts serve as keys in the list,
  // so the two must differ.
  const confirmed = [
    facts.verified && lookup('space.engine.fact.verified'),
    facts.opened && lookup('space.engine.fact.opened'),
  ].filter((fact) => fact !== false);

  return (
    <PageCard className="cvl-space__engine" data-testid="space-engine">
      <span className="cvl-space__chip" data-tone="primary">
        <EngineChipIcon />
      </span>
      <div className="cvl-space__engine-texts">
        <div>
          <p className="cvl-space__overline">{lookup('space.engine.overline')}</p>
          <h2 className="cvl-space__engine-title">{lookup('space.engine.title')}</h2>
          <p className="cvl-space__quiet">{lookup('space.engine.desc')}</p>
        </div>
        {confirmed.length > 0 && (
          <div>
            <h3 className="cvl-space__overline">{lookup('space.engine.confirmed')}</h3>
            <ul className="cvl-space__facts">
              {confirmed.map((fact) => (
                <li key={fact}>
                  <CheckIcon />
                  {fact}
                </li>
              ))}
            </ul>
          </div>
        )}
        <Button
          size="sm"
          className="cvl-space__more"
          rightIcon={<ChevronDownIcon />}
          aria-expanded={expanded}
          aria-controls={details}
          onClick={() => setExpanded(!expanded)}
          data-testid="space-engine-toggle"
        >
          {lookup(expanded ? 'space.engine.less' : 'space.engine.more')}
        </Button>
        <div id={details} className="cvl-space__details" hidden={!expanded}>
          <p>{lookup('space.engine.detail.hardware')}</p>
          <p>{lookup('space.engine.detail.key')}</p>
          <p>{lookup('space.engine.detail.removal')}</p>
        </div>
      </div>
    </PageCard>
  );
}
