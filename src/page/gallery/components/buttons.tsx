/*
 * Lays out the kit's buttons, icon buttons, badges and spinners side by side for comparison by
 * eye. Everything here is static: no state and no click handlers. Rows come from mapping over
 * short lists of prop values, grouped in named Show blocks, and the gallery receives the result
 * through the exported section object.
 */
import { Badge, Button, type ButtonColor, CircularProgress, IconButton } from '../../kit';
import {
  BellIcon,
  CloseIcon,
  DownloadIcon,
  MoreVerticalIcon,
  PersonIcon,
  PlugIcon,
  TrashIcon,
  UploadIcon,
} from '../../kit/icons';
import type { Section } from '../section';
import { Show } from '../show';

/**
 * White is left out, since it is shown on a dark ground of its own further down. A colour added
 * here appears in every variant's block.
 */
const COLORS: ButtonColor[] = ['primary', 'secondary', 'info', 'success', 'warning', 'error', 'black'];
/**
 * `as const` keeps the literal types; as plain strings the entries would not fit a variant prop
 * that takes a fixed set. The white row filters out 'soft' and so shows three of the four.
 */
const VARIANTS = ['filled', 'soft', 'outline', 'text'] as const;

/**
 * The mapped values serve as React keys, so a list must not hold the same value twice. Where icon
 * buttons differ only in dot or size, that value also goes into the label, as in '更多 36', to give
 * each a name of its own. Their size is set through a CSS variable, which needs the cast because
 * React's style type doesn't know custom properties.
 */
function ButtonSection() {
  // Each variant's block holds ten buttons: seven colours, then one disabled, one loading and one
  // with an icon, which name no colour and take the default. Further down, the badge contents 0,
  // 7, 99 and 100 set zero beside one, two and three digits.
  return (
    <>
      {VARIANTS.map((variant) => (
        <Show key={variant} name={variant}>
          {COLORS.map((color) => (
            <Button key={color} variant={variant} color={color}>
              重新检查
            </Button>
          ))}
          <Button variant={variant} disabled>
            不可用
          </Button>
          <Button variant={variant} loading>
            正在验证PIN
          </Button>
          <Button variant={variant} leftIcon={<UploadIcon />}>
            导入
          </Button>
        </Show>
      ))}
      <Show name="white, for solid grounds">
        <div
          style={{
            display: 'flex',
            gap: 16,
            padding: 16,
            borderRadius: 8,
            background: 'var(--cvl-primary-darker)',
          }}
        >
          {VARIANTS.filter((variant) => variant !== 'soft').map((variant) => (
            <Button key={variant} variant={variant} color="white">
              查看详情
            </Button>
          ))}
        </div>
      </Show>
      <Show name="sizes">
        {(['sm', 'md', 'lg', 'xl'] as const).map((size) => (
          <Button key={size} variant="filled" size={size} leftIcon={<UploadIcon />}>
            打开加密空间
          </Button>
        ))}
      </Show>
      <Show name="full width" column>
        <Button variant="filled" size="lg" fullWidth rightIcon={<DownloadIcon />}>
          登录
        </Button>
      </Show>
      <Show name="icon buttons">
        <IconButton label="更多">
          <MoreVerticalIcon width={20} height={20} />
        </IconButton>
        <IconButton label="删除" tone="danger">
          <TrashIcon width={20} height={20} />
        </IconButton>
        <IconButton label="关闭" disabled>
          <CloseIcon size={16} />
        </IconButton>
        {(['success', 'warning', 'error', 'info'] as const).map((dot) => (
          <IconButton key={dot} label={`Corvel已连接 ${dot}`} dot={dot} text="已连接">
            <PlugIcon size={16} />
          </IconButton>
        ))}
        {[32, 36, 40].map((size) => (
          <IconButton
            key={size}
            label={`更多 ${size}`}
            style={{ '--cvl-icon-button-size': `${size}px` } as React.CSSProperties}
          >
            <MoreVerticalIcon width={20} height={20} />
          </IconButton>
        ))}
      </Show>
      <Show name="badges">
        {[0, 7, 99, 100].map((content) => (
          <Badge key={content} content={content} color="error" label={`${content} 条通知`}>
            <BellIcon size={24} />
          </Badge>
        ))}
        <Badge content="new" color="primary">
          <BellIcon size={24} />
        </Badge>
        <Badge variant="dot" color="success">
          <BellIcon size={24} />
        </Badge>
        {(['online', 'always', 'busy', 'offline'] as const).map((status) => (
          <Badge key={status} variant="status" status={status}>
            <span
              style={{
                display: 'grid',
                placeItems: 'center',
                width: 48,
                height: 48,
                borderRadius: '50%',
                background: 'var(--cvl-grey-200)',
              }}
            >
              <PersonIcon width={24} height={24} />
            </span>
          </Badge>
        ))}
      </Show>
      <Show name="spinners">
        {[16, 18, 20, 24, 32].map((size) => (
          <CircularProgress key={size} size={size} label={`正在读取 ${size}`} />
        ))}
      </Show>
    </>
  );
}

export const section: Section = { title: 'Buttons, badge, spinner', Content: ButtonSection };
