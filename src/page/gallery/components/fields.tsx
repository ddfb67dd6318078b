/*
 * Shows text fields and select fields of the kit in their sizes and states: plain, with helper
 * text, in error, disabled and with a hidden label. A few fields are controlled by state so that
 * typing and choosing can be tried, while the rest have fixed or default values. The first text
 * field sits in a form that counts its submissions, which makes it visible whether Enter gets
 * through to the form.
 */
import { useState } from 'react';
import { OutlineInput, SelectField, type SelectOption } from '../../kit';
import { FileKindIcon } from '../../kit/file-icons';
import { SearchIcon } from '../../kit/icons';
import type { Section } from '../section';
import { Show } from '../show';

/**
 * A flat list in display order: `depth` alone tells the nesting, so a child has to follow its
 * parent. 'b' at depth 2 belongs under 'a' at depth 1. One entry is disabled, to show a folder
 * that can't be chosen.
 */
const FOLDERS: SelectOption[] = [
  { value: '', label: '个人资产' },
  { value: 'a', label: '合同', depth: 1, icon: <FileKindIcon kind="folder" /> },
  { value: 'b', label: '2026年 续签与补充协议', depth: 2, icon: <FileKindIcon kind="folder" /> },
  { value: 'c', label: '正在移动的文件夹', depth: 1, icon: <FileKindIcon kind="folder" />, disabled: true },
  { value: 'd', label: '照片', depth: 1, icon: <FileKindIcon kind="folder" /> },
];

/**
 * The category field is given the value 'missing', which matches no entry of FOLDERS, so it shows
 * how a select looks without a valid choice, together with its error text.
 */
function FieldSection() {
  const [text, setText] = useState('年度报告');
  // Has to be the value of an option in FOLDERS for the field to have something to show; 'a' is
  // the first nested folder.
  const [folder, setFolder] = useState('a');
  const [drive, setDrive] = useState('M:');
  // Appears in the helper text of the first field, so a submission can be seen on the page and
  // checked by a test.
  const [sent, setSent] = useState(0);
  return (
    <>
      <Show name="fields">
        <form
          onSubmit={(event) => {
            // Without this the browser would submit the form itself and load the page again, which
            // would lose the count and every typed value.
            event.preventDefault();
            setSent(sent + 1);
          }}
        >
          <OutlineInput
            className="gallery-field"
            label="资产名称"
            value={text}
            onChange={(event) => setText(event.target.value)}
            helperText={`已提交 ${sent} 次`}
            containerTestId="composed-field"
          />
        </form>
        <OutlineInput
          className="gallery-field"
          label="手机号"
          placeholder="请输入手机号"
          helperText="用于接收验证码"
        />
        <OutlineInput
          className="gallery-field"
          label="PIN"
          type="password"
          defaultValue="1234567"
          error
          helperText="请输入8位数字PIN。"
        />
        <OutlineInput className="gallery-field" label="公司" defaultValue="不能更改" disabled />
        <OutlineInput
          className="gallery-field"
          size="sm"
          label="查找资料"
          labelHidden
          placeholder="查找资料"
          type="search"
          leftIcon={<SearchIcon />}
        />
        <OutlineInput className="gallery-field" size="sm" label="备注" defaultValue="小号输入框" />
      </Show>
      <Show name="select fields">
        <SelectField
          className="gallery-field"
          label="目标文件夹"
          value={folder}
          options={FOLDERS}
          onChange={setFolder}
          containerTestId="folder-select"
        />
        <SelectField
          className="gallery-field"
          label="盘符"
          size="sm"
          value={drive}
          options={['M:', 'N:', 'P:'].map((value) => ({ value, label: value }))}
          onChange={setDrive}
        />
        <SelectField
          className="gallery-field"
          label="分类"
          value="missing"
          options={FOLDERS}
          onChange={setFolder}
          error
          helperText="请选择一个分类。"
        />
        <SelectField
          className="gallery-field"
          label="容量"
          value="8"
          options={[{ value: '8', label: '8 GB' }]}
          onChange={setFolder}
          disabled
        />
      </Show>
    </>
  );
}

export const section: Section = { title: 'Fields', Content: FieldSection };
