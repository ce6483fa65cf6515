import { errorMessageOf } from '@zolt/agent-protocol/errors';
import { isRecord } from '@zolt/agent-protocol/records';
import type { PreviewAction, PreviewActionOutcome } from '@zolt/agent-runtime/tools/preview-tools';
import { parseWebUrl } from '@zolt/agent-runtime/web-url';
import type { ShellView } from '@zolt/desktop-shell/shell';

/**
 * Runs in the student's page. A field's value is set as its own kind sets it, since page frameworks watch the
 * element's own setter and would take the new value for the old one. A form names its fields like its own members,
 * and a part of a drawing has no click of its own.
 */
const SCRIPT = `({ kind, selector, text, port }) => {
  if (port && location.port !== port) return { isFound: false };
  const element = document.querySelector(selector);
  if (!element) return { isFound: false };
  const id = element.getAttribute('id');
  const classes = element.getAttribute('class')?.trim().split(/\\s+/) ?? [];
  const detail = [element.localName, id && '#' + id]
    .concat(classes.map((name) => name && '.' + name)).filter(Boolean).join('');
  element.scrollIntoView({ block: 'center' });
  if (kind === 'click') {
    if (element.click) element.click();
    else element.dispatchEvent(new MouseEvent('click', { bubbles: true, cancelable: true }));
  } else {
    if (!element.isContentEditable && !('value' in element)) return { isFound: true, isField: false };
    element.focus();
    const setter = Object.getOwnPropertyDescriptor(Object.getPrototypeOf(element), 'value')?.set;
    if (element.isContentEditable) element.textContent = text;
    else if (setter) setter.call(element, text);
    else element.value = text;
    element.dispatchEvent(new Event('input', { bubbles: true }));
    element.dispatchEvent(new Event('change', { bubbles: true }));
  }
  return { isFound: true, detail };
}`;

/**
 * Clicks an element of the page or types into it, as the agent asks, unless another server's page has taken its place.
 * Never fails.
 */
export async function operateOnPage(
  view: ShellView,
  action: PreviewAction,
  pageUrl: string,
): Promise<PreviewActionOutcome> {
  const port = parseWebUrl(pageUrl)?.port;
  let result: unknown;
  try {
    result = await view.run(`(${SCRIPT})(${JSON.stringify({ ...action, port })})`);
  } catch (error) {
    return { ok: false, reason: `페이지를 조작하지 못했습니다: ${errorMessageOf(error)}` };
  }
  const { isFound, isField, detail } = isRecord(result) ? result : {};
  if (!isFound) return { ok: false, reason: `선택자와 맞는 요소가 없습니다: ${action.selector}` };
  if (isField === false) return { ok: false, reason: `입력할 수 있는 요소가 아닙니다: ${action.selector}` };
  return { ok: true, detail: typeof detail === 'string' && detail ? detail : action.selector };
}
