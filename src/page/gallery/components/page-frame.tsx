/*
 * Shows the kit's page frame in the shapes a page can take: an overview with actions and a status
 * card, a detail page with a way back and crumbs, a pane, and a page that fills its area. Each
 * sample is a small component that returns a complete PageFrame, and Frames puts them one below
 * another. Example gives a sample its caption and, if asked, a maximum width. The buttons and
 * crumbs lead nowhere.
 */
import { lookup } from '@corvel/i18n';
import type { ReactNode } from 'react';
import {
  Button,
  CheckCircleIcon,
  OutlineInput,
  PageCard,
  PageFrame,
  PageSection,
  StatusCard,
  UploadIcon,
  Verbatim,
  WorkspaceModuleIcon,
} from '../../kit';
import type { Section } from '../section';
import { Show } from '../show';
import { nothing } from '../walk';

/**
 * Builds the crumbs prop from plain labels: crumbs('Corvel与本机', 'PIN') gives two items and the
 * aria-label 'Corvel与本机 / PIN'. The label doubles as the key, so labels within one trail have to
 * differ.
 */
const crumbs = (...labels: string[]) => ({
  'aria-label': labels.join(' / '),
  items: labels.map((label) => ({ key: label, label, onClick: nothing })),
});

function Overview() {
  return (
    <PageFrame
      title={lookup('nav.v12.cloud')}
      tag="示例"
      subtitle={[lookup('cloud.desc'), lookup('cloud.home.scope')]}
      actions={
        <>
          <Button variant="outline">新建文件夹</Button>
          <Button variant="filled" leftIcon={<UploadIcon />}>
            {lookup('cloud.action.import')}
          </Button>
        </>
      }
    >
      <StatusCard
        tone="success"
        icon={<WorkspaceModuleIcon size={56} />}
        mark={<CheckCircleIcon />}
        title="加密空间已打开"
        description={lookup('space.page.subtitle')}
      />
      <PageSection
        title={lookup('assets.home.recent')}
        action={<Button>{lookup('cloud.home.view-all')}</Button>}
      >
        <PageCard>
          <Verbatim>年度报告2026终稿.pdf</Verbatim>
        </PageCard>
        <PageCard>连接Corvel并验证8位PIN后继续。</PageCard>
      </PageSection>
    </PageFrame>
  );
}

/**
 * Its title is long on purpose and mixes digits, Latin letters and Chinese. Frames shows it twice,
 * once at full width and once within 512 px, to compare where the actions go.
 */
function Detail() {
  return (
    <PageFrame
      title={<Verbatim>第3季度QA验收记录与供应商往来函件汇总（含2026年补充协议）</Verbatim>}
      back={{ label: '返回', onClick: nothing }}
      crumbs={crumbs('个人资产', '合同', '验收记录')}
      actions={<Button variant="filled">导出</Button>}
    >
      <PageCard>内容</PageCard>
    </PageFrame>
  );
}

/**
 * The page title, the last crumb and the first section's title are all 'PIN', the case in which a
 * pane would say the same heading twice.
 */
function Pane() {
  return (
    <PageFrame pane title="PIN" crumbs={crumbs('Corvel与本机', 'PIN')}>
      <PageSection title="PIN">
        <PageCard>
          <OutlineInput label="当前PIN" />
        </PageCard>
      </PageSection>
      <PageSection title="忘记PIN">
        <Button variant="outline">重设PIN</Button>
      </PageSection>
    </PageFrame>
  );
}

/**
 * Forty names, 联系人1 to 联系人40, make the card taller than its area. That is why it is shown inside a
 * gallery-work-area and not through Example.
 */
function Filled() {
  return (
    <PageFrame fill title={lookup('nav.v12.messaging')} data-testid="filled-page">
      <PageCard>
        {Array.from({ length: 40 }, (_, at) => `联系人${at + 1}`).map((name) => (
          <div key={name}>
            <Button>{name}</Button>
          </div>
        ))}
      </PageCard>
    </PageFrame>
  );
}

/**
 * Without `width` the maxWidth is undefined, so React sets no limit and the sample takes the width
 * it is given.
 */
function Example({ name, width, children }: { name: string; width?: number; children: ReactNode }) {
  return (
    <Show name={name} column>
      <div className="gallery-page" style={{ maxWidth: width }}>
        {children}
      </div>
    </Show>
  );
}

function Frames() {
  return (
    <>
      <Example name="tag, two lines of subtitle, actions, a status card with its mark, a section">
        <Overview />
      </Example>
      <Example name="a way back, crumbs, somebody's own title">
        <Detail />
      </Example>
      <Example name="narrow: the actions go below" width={512}>
        <Detail />
      </Example>
      <Example name="pane: the first section's heading repeats the title">
        <Pane />
      </Example>
      <Show name="fill" column>
        <div className="gallery-work-area">
          <Filled />
        </div>
      </Show>
    </>
  );
}

export const section: Section = { title: 'Page frame', Content: Frames };
