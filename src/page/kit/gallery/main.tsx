/*
 * Starts the gallery: it reads from the address which sections to show, then draws the navigation
 * and those sections into the root element, inside one SnackbarStack. The navigation lists every
 * section in either mode, and its links keep to the mode the page is in.
 */
import { StrictMode } from 'react';
import { createRoot } from 'react-dom/client';
import { pressOnce } from '../../lib/press-once';
import { SnackbarStack } from '..';
import { SECTIONS } from './sections';
import '../fonts';
import './gallery.css';

// "?section=dialogs" shows one alone, which loads and redraws faster.
const alone = new URLSearchParams(location.search).get('section');
/**
 * An id that no section has leaves only the navigation and the heading.
 */
const shown = SECTIONS.filter(({ id }) => alone === null || id === alone);

pressOnce();
createRoot(document.getElementById('root')!).render(
  <StrictMode>
    <SnackbarStack>
      <nav className="gallery-nav" aria-label="Sections">
        {SECTIONS.map(({ id, title }) => (
          <a key={id} href={alone === null ? `#${id}` : `?section=${id}`}>
            {title}
          </a>
        ))}
      </nav>
      <main className="gallery">
        <h1>Kit</h1>
        {shown.map(({ id, title, Content }) => (
          <section key={id} id={id} aria-labelledby={`${id}-title`}>
            <h2 id={`${id}-title`}>{title}</h2>
            <Content />
          </section>
        ))}
      </main>
    </SnackbarStack>
  </StrictMode>,
);
