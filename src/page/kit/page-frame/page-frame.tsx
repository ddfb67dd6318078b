import { type ComponentProps, createContext, type ReactNode, use, useId } from 'react';
import { classNames } from '../../lib/class-names';
import { Breadcrumbs, type BreadcrumbsProps } from '../breadcrumbs/breadcrumbs';
import { IconButton } from '../button/icon-button';
import { ArrowLeftIcon } from '../icons';
import './page-frame.css';

export interface PageFrameProps extends Omit<ComponentProps<'div'>, 'title'> {
  /** A file's or a person's name goes in as `<Verbatim>`. */
  title: ReactNode;
  /** A word or two beside the title. */
  tag?: ReactNode;
  crumbs?: BreadcrumbsProps;
  /** A list gives each text a line of its own. */
  subtitle?: string | readonly string[];
  back?: { label: string; onClick: () => void; disabled?: boolean; 'data-testid'?: string };
  actions?: ReactNode;
  /** The page has the height and width of the work area; its last child takes what is left and scrolls by itself. */
  fill?: boolean;
  /** In a pane beside a list: the content stands at the left, at most 720 px wide, its fields at most 400. */
  pane?: boolean;
}

const PageTitle = createContext<ReactNode>(null);

/** The frame of every page: its one h1, the way back, what can be done, and its parts 32 px apart. */
export function PageFrame({
  title,
  tag,
  crumbs,
  subtitle = [],
  back,
  actions,
  fill = false,
  pane = false,
  className,
  children,
  ...rest
}: PageFrameProps) {
  return (
    <div {...rest} className={classNames('cvl-page', className)} data-fill={fill} data-pane={pane}>
      <header className="cvl-page__header">
        <div className="cvl-page__lead">
          {back && <Back {...back} />}
          <div className="cvl-page__texts">
            <div className="cvl-page__heading">
              <h1 className="cvl-page__title">{title}</h1>
              {tag && <span className="cvl-page__tag">{tag}</span>}
            </div>
            {crumbs && <Breadcrumbs {...crumbs} />}
            {[subtitle].flat().map((line) => (
              <p key={line} className="cvl-page__subtitle">
                {line}
              </p>
            ))}
          </div>
        </div>
        {actions && <div className="cvl-page__actions">{actions}</div>}
      </header>
      <PageTitle value={title}>
        <div className="cvl-page__body">{children}</div>
      </PageTitle>
    </div>
  );
}

function Back(props: NonNullable<PageFrameProps['back']>) {
  return (
    <IconButton {...props} className="cvl-page__back">
      <ArrowLeftIcon width={20} height={20} />
    </IconButton>
  );
}

export interface PageSectionProps extends Omit<ComponentProps<'section'>, 'title'> {
  /** One that repeats the page's title is read out, not drawn. */
  title: string;
  action?: ReactNode;
}

/** A named part of a page. Its children stand 16 px apart. */
export function PageSection({ title, action, className, children, ...rest }: PageSectionProps) {
  const heading = useId();
  const repeats = use(PageTitle) === title;
  return (
    <section {...rest} className={classNames('cvl-page-section', className)} aria-labelledby={heading}>
      <div className={repeats && !action ? 'cvl-visually-hidden' : 'cvl-page-section__head'}>
        <h2 id={heading} className={repeats ? 'cvl-visually-hidden' : 'cvl-page-section__title'}>
          {title}
        </h2>
        {action && <div className="cvl-page-section__action">{action}</div>}
      </div>
      <div className="cvl-page-section__body">{children}</div>
    </section>
  );
}

/** The paper that a page's content lies on. */
export function PageCard({ className, ...rest }: ComponentProps<'div'>) {
  return <div {...rest} className={classNames('cvl-page-card', className)} />;
}
