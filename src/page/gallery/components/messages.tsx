/*
 * Shows the kit's alerts in each pairing of variant and severity, then alerts with a title and
 * action or without an icon, and last the buttons that raise snackbar messages. Alerts and
 * snackbars take their words from the same table, keyed by severity.
 */
import { Alert, Button, type Severity, useSnackbar } from '../../kit';
import type { Section } from '../section';
import { Show } from '../show';

/**
 * Sets the order of the alerts and of the buttons; each entry also needs its text in TEXTS.
 */
const SEVERITIES: readonly Severity[] = ['info', 'success', 'warning', 'error'];
const TEXTS = {
  info: '导入后来源文件会保留。',
  success: '资产已保存到当前文件夹。',
  warning: '加密空间剩余容量不足 1 GB，建议先整理或扩容。',
  error: '没有保存成功。来源文件没有改变，可以重试。',
};

function MessageSection() {
  // The messages appear in the SnackbarStack that main.tsx puts around the whole gallery, not
  // inside this section.
  const { show } = useSnackbar();
  return (
    <>
      {(['standard', 'outline', 'filled'] as const).map((variant) => (
        <Show key={variant} name={variant} column>
          {SEVERITIES.map((severity) => (
            <Alert key={severity} severity={severity} variant={variant} role="note" closeLabel="关闭">
              {TEXTS[severity]}
            </Alert>
          ))}
        </Show>
      ))}
      <Show name="with a title and an action" column>
        <Alert
          severity="warning"
          role="note"
          title="云空间即将用完"
          action={
            <Button size="sm" color="warning" variant="outline">
              查看容量
            </Button>
          }
        >
          还可保存约 320 MB。
        </Alert>
        <Alert severity="info" role="note" icon={false}>
          没有图标的提示。
        </Alert>
      </Show>
      <Show name="messages">
        {SEVERITIES.map((severity) => (
          <Button
            key={severity}
            variant="soft"
            color={severity}
            data-testid={`show-${severity}`}
            onClick={() => show({ severity, message: TEXTS[severity] })}
          >
            {severity}
          </Button>
        ))}
      </Show>
    </>
  );
}

export const section: Section = { title: 'Alerts and messages', Content: MessageSection };
