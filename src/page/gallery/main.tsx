/*
 * Starts the gallery: it collects the sections from the component and screen modules, reads from
 * the address what to show, and renders either the whole list or one scene alone. All of this is
 * worked out once at load, so moving to another section or scene by query is a new page load.
 */
import { StrictMode } from 'react';
import { createRoot } from 'react-dom/client';
import '../kit/fonts';
import { SnackbarStack } from '../kit';
import { pressOnce } from '../lib/press-once';
import { stage } from './scene';
import type { Section } from './section';
import { Show } from './show';
import './gallery.css';

/**
 * Eager loading runs every matching module before the next line, so the sections are there without
 * waiting. A new file in either folder is found without being registered.
 */
const files = import.meta.glob<{ section?: Section }>('./{components,screens}/*.tsx', { eager: true });
/**
 * The id is the file name: './components/page-frame.tsx' becomes 'page-frame'. The folder is cut
 * off, so names have to differ across both folders. Modules without a `section` export are
 * dropped.
 */
const SECTIONS = Object.entries(files).flatMap(([path, { section }]) =>
  section ? [{ ...section, id: path.replace(/^.*\/|\.tsx$/g, '') }] : [],
);

// "?section=dialogs" shows one alone, which loads and redraws faster; "&scene=…" one of its scenes.
const query = new URLSearchParams(location.search);
const alone = query.get('section');
/**
 * A name that matches no section leaves this empty, and the page then has only its navigation and
 * heading.
 */
const shown = SECTIONS.filter(({ id }) => alone === null || id === alone);
/**
 * Undefined when there is no such section or scene, in which case the gallery is rendered instead.
 */
const scene = shown[0]?.scenes?.[query.get('scene') ?? ''];

pressOnce();
createRoot(document.getElementById('root')!).render(
  <StrictMode>
    <SnackbarStack>{scene ? stage(scene) : <Gallery />}</SnackbarStack>
  </StrictMode>,
);

/**
 * While all sections are shown, the links jump within the page. With one section alone the others
 * aren't on the page, so the links load them by query.
 */
function Gallery() {
  return (
    <>
      <nav className="gallery-nav" aria-label="Sections">
        {SECTIONS.map(({ id, title }) => (
          <a key={id} href={alone === null ? `#${id}` : `?section=${id}`}>
            {title}
          </a>
        ))}
      </nav>
      <main className="gallery">
        <h1>Kit</h1>
        {shown.map(({ id, title, Content, scenes }) => (
          <section key={id} id={id} aria-labelledby={`${id}-title`}>
            <h2 id={`${id}-title`}>{title}</h2>
            {scenes && (
              <Show name="in the whole window">
                {Object.keys(scenes).map((name) => (
                  <a
                    key={name}
                    href={`?${new URLSearchParams({ section: id, scene: name })}`}
                    data-scene={name}
                  >
                    {name}
                  </a>
                ))}
              </Show>
            )}
            {Content && <Content />}
          </section>
        ))}
      </main>
    </>
  );
}
