import { errorMessageOf } from '@zolt/agent-protocol/errors';
import { isRecord } from '@zolt/agent-protocol/records';
import type { PreviewAction, PreviewActionOutcome } from '@zolt/agent-runtime/tools/preview-tools';
import { parseWebUrl } from '@zolt/agent-runtime/web-url';
import type { ShellView } from '@zolt/desktop-shell/shell';

/** Types of `input` that do not hold typed text. */
const NON_TEXT_INPUTS = ['button', 'checkbox', 'hidden', 'image', 'radio', 'reset', 'submit'];

/**
 * Runs in the student's page.
 * - Sets `value` with the prototype's setter. Frameworks replace the element's own setter to track the value. After a
 *   change through that setter, they would ignore the `input` event.
 * - Reads attributes with `getAttribute`, because a form's fields can hide its properties.
 * - Sends all pointer events of a click, with a position, because games react to the press.
 * - Moves the focus only if it is outside the page. Otherwise, the student's next keys would end up in the agent's field.
 */
const SCRIPT = `({ kind, selector, text, port }) => {
  if (port && location.port !== port) return {};
  const element = document.querySelector(selector);
  if (!element) return {};
  const id = element.getAttribute('id');
  const classes = element.getAttribute('class')?.trim().split(/\\s+/) ?? [];
  const detail = [element.localName, id && '#' + id]
    .concat(classes.map((name) => name && '.' + name)).filter(Boolean).join('');
  if (element.matches(':disabled') || element.closest('button:disabled')) return { detail, refusal: 'disabled' };
  element.scrollIntoViewIfNeeded(); // to the centre
  if (kind === 'click') {
    const { x, y, width, height } = element.getBoundingClientRect();
    const press = {
      clientX: x + width / 2, clientY: y + height / 2, view: window, bubbles: true, cancelable: true, composed: true,
      pointerId: 1, pointerType: 'mouse', isPrimary: true, // a page may keep hold of the mouse
    };
    // A balloon that bursts under the press makes room for what lies beneath.
    const target = () => element.isConnected ? element : document.elementFromPoint(press.clientX, press.clientY) ?? document.body;
    const tell = (Kind, type, buttons = 0) => target().dispatchEvent(new Kind(type, { ...press, buttons }));
    const isForMouse = tell(PointerEvent, 'pointerdown', 1);
    if (isForMouse) tell(MouseEvent, 'mousedown', 1);
    tell(PointerEvent, 'pointerup');
    if (isForMouse) tell(MouseEvent, 'mouseup');
    if (element.isConnected) tell(PointerEvent, 'click');
    return { detail };
  }
  const isOwnField = element.localName.includes('-') && 'value' in element;
  const isField = isOwnField || element.matches('input, textarea, select');
  if (!element.isContentEditable && (!isField || ${JSON.stringify(NON_TEXT_INPUTS)}.includes(element.type)))
    return { detail, refusal: 'no-field' };
  if (element.readOnly) return { detail, refusal: 'disabled' };
  if (!document.hasFocus()) element.focus();
  const setter = Object.getOwnPropertyDescriptor(Object.getPrototypeOf(element), 'value')?.set;
  const setValue = (value) => setter ? setter.call(element, value) : (element.value = value);
  const refuse = () => ({ detail, refusal: 'value', fieldType: element.type });
  if (element.isContentEditable) element.textContent = text;
  else if (element.localName === 'select') {
    const options = [...element.options].filter((option) => !option.disabled);
    const option = options.find(({ value }) => value === text)
      ?? options.find(({ label }) => label.trim() === text.trim());
    if (!option) return refuse();
    element.selectedIndex = option.index;
  } else {
    const before = element.value;
    setValue(text);
    if (text && !element.value) {
      setValue(before);
      return refuse();
    }
  }
  element.dispatchEvent(new Event('input', { bubbles: true }));
  element.dispatchEvent(new Event('change', { bubbles: true }));
  return { detail };
}`;

const REFUSALS: Record<string, string> = {
  disabled: '지금은 쓸 수 없는 요소입니다(disabled 또는 readonly): ',
  'no-field': '입력할 수 있는 요소가 아닙니다: ',
  value: '이 입력란이 받지 않는 값입니다. 입력란과 종류: ',
};

/** Clicks an element or types into it for the agent, unless the page now comes from another server. Never fails. */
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
  const { detail, refusal, fieldType = '' } = isRecord(result) ? result : {};
  if (detail === undefined) return { ok: false, reason: `선택자와 맞는 요소가 없습니다: ${action.selector}` };
  if (refusal !== undefined) {
    const reason = `${REFUSALS[String(refusal)]}${action.selector} ${fieldType}`;
    return { ok: false, reason: reason.trimEnd() };
  }
  return { ok: true, detail: typeof detail === 'string' && detail ? detail : action.selector };
}
