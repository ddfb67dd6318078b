import { lookup } from '@corvel/i18n';
import type { ButtonProps } from '../kit';
import { WayBack } from '../onboard';

export const BackToIntro = (props: ButtonProps) => (
  <WayBack {...props} data-testid="activation-back-intro">
    {lookup('activation.action.back-intro')}
  </WayBack>
);
