import { LOGO_URL } from '../lib/logo';

/** The card on its way into a computer's socket, for somebody who has never held one. */
export function CardPicture({ className }: { className: string }) {
  return (
    <svg className={className} viewBox="0 0 400 168" aria-hidden="true">
      <ellipse cx="200" cy="156" rx="184" ry="7" fill="var(--cvl-grey-500)" opacity="0.12" />
      <rect x="44" y="6" width="192" height="124" rx="10" fill="var(--cvl-grey-700)" />
      <rect x="51" y="13" width="178" height="110" rx="4" fill="var(--cvl-primary-lighter)" />
      <circle cx="140" cy="68" r="40" fill="var(--cvl-surface-paper)" opacity="0.6" />
      <path
        d="M140 42l21 8v16c0 14-8.5 23.5-21 28-12.5-4.5-21-14-21-28V50z"
        fill="var(--cvl-primary-glyph)"
      />
      <path
        d="M131 68l6.5 6.5L150 61"
        fill="none"
        stroke="var(--cvl-primary-contrast)"
        strokeWidth="4"
        strokeLinecap="round"
        strokeLinejoin="round"
      />
      <rect x="20" y="126" width="240" height="24" rx="8" fill="var(--cvl-grey-400)" />
      <path d="M118 126h44v2a5 5 0 0 1-5 5h-34a5 5 0 0 1-5-5z" fill="var(--cvl-grey-500)" opacity="0.5" />
      <rect x="254" y="129" width="6" height="18" rx="2" fill="var(--cvl-grey-700)" />
      <g className="cvl-card-picture__card">
        <rect x="280" y="130" width="24" height="16" rx="2" fill="var(--cvl-grey-400)" />
        <path d="M285 135h6M285 141h6" stroke="var(--cvl-grey-600)" strokeWidth="2.5" />
        <rect x="300" y="122" width="82" height="32" rx="9" fill="var(--cvl-primary-darker)" />
        <image href={LOGO_URL} x="308" y="127" width="22" height="22" />
        <circle cx="368" cy="138" r="3.5" fill="var(--cvl-success-light)" />
      </g>
    </svg>
  );
}
