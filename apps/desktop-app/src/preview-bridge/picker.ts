import { cutText } from '@zolt/agent-protocol/whole-characters';
import type { PickedElement } from '@zolt/agent-runtime/protocol/preview';

/** Lets the student point at an element of their page. */
export interface ElementPicker {
  enable(): void;
  disable(): void;
}

const XHTML = 'http://www.w3.org/1999/xhtml';
const SVG = 'http://www.w3.org/2000/svg';
const SELECTOR_LEVELS = 4;
const SELECTOR_CLASSES = 2;
const MAX_TEXT_CHARS = 80;

const OVERLAY_STYLE: Partial<CSSStyleDeclaration> = {
  position: 'fixed',
  zIndex: '2147483647',
  pointerEvents: 'none',
  background: 'rgba(66, 133, 244, 0.25)',
  outline: '2px solid rgb(66, 133, 244)',
  borderRadius: '3px',
  transition: 'all 0.04s',
  display: 'none',
};

/**
 * Picks on the press, because a disabled button fires no `click`. The page must not receive the later events either.
 */
const PRESS_EVENTS = ['pointerdown', 'mousedown', 'pointerup', 'mouseup', 'click'] as const;

/** Reports the next element that the student presses. The page does not receive that click. */
export function createElementPicker(onPicked: (element: PickedElement) => void): ElementPicker {
  let isActive = false;
  let hasPicked = false;
  let overlay: HTMLElement | undefined;
  // A separate style sheet, because games keep changing the page's own styles.
  const crosshair = new CSSStyleSheet();
  crosshair.replaceSync('* { cursor: crosshair !important }');

  function showOverlay(element: Element): void {
    overlay ??= addOverlay();
    const { left, top, width, height } = element.getBoundingClientRect();
    const place = { left: `${left}px`, top: `${top}px`, width: `${width}px`, height: `${height}px` };
    Object.assign(overlay.style, place, { display: 'block' });
  }

  function onMove({ target }: MouseEvent): void {
    if (target instanceof Element && !hasPicked) showOverlay(target);
  }

  function onPress(event: MouseEvent): void {
    const isNextPress = hasPicked && event.type === 'pointerdown'; // the previous press ended without a click
    if (!isNextPress) {
      event.preventDefault();
      event.stopImmediatePropagation();
    }
    if (!hasPicked && event.target instanceof Element) pick(event.target);
    if (isNextPress || event.type === 'click') disable();
  }

  function pick(element: Element): void {
    hasPicked = true;
    showPicking(false);
    onPicked(describe(element));
  }

  function showPicking(on: boolean): void {
    const others = document.adoptedStyleSheets.filter((sheet) => sheet !== crosshair);
    document.adoptedStyleSheets = on ? [...others, crosshair] : others;
    if (overlay && !on) overlay.style.display = 'none';
  }

  function disable(): void {
    if (!isActive) return;
    isActive = false;
    document.removeEventListener('pointermove', onMove, true);
    for (const name of PRESS_EVENTS) document.removeEventListener(name, onPress, true);
    showPicking(false);
  }

  return {
    enable() {
      if (isActive) return;
      isActive = true;
      hasPicked = false;
      document.addEventListener('pointermove', onMove, true);
      for (const name of PRESS_EVENTS) document.addEventListener(name, onPress, true);
      showPicking(true);
    },
    disable,
  };
}

function addOverlay(): HTMLElement {
  const overlay = document.createElementNS(XHTML, 'div') as HTMLElement;
  Object.assign(overlay.style, OVERLAY_STYLE);
  const root = document.documentElement as Element;
  (isSvg(root) ? addHtmlLayer(root) : root).append(overlay);
  return overlay;
}

const isSvg = (root: Element): root is SVGSVGElement => root.namespaceURI === SVG;

/** An SVG document can show the overlay only in a `foreignObject`, which is scaled to the window's pixels. */
function addHtmlLayer(drawing: SVGSVGElement): Element {
  const part = document.createElementNS(SVG, 'foreignObject');
  const { a, b, c, d, e, f } = drawing.getScreenCTM()?.inverse() ?? new DOMMatrix();
  part.setAttribute('transform', `matrix(${[a, b, c, d, e, f]})`);
  part.setAttribute('style', 'width: 1px; height: 1px; overflow: visible; pointer-events: none');
  drawing.append(part);
  return part;
}

export function describe(element: Element): PickedElement {
  const id = idOf(element);
  const classes = [...element.classList];
  const text = cutText((element.textContent ?? '').replace(/\s+/g, ' ').trim(), MAX_TEXT_CHARS);
  return {
    selector: cssSelector(element),
    tag: element.tagName.toLowerCase(),
    ...(id && { id }),
    ...(classes.length > 0 && { classes }),
    ...(text && { text }),
  };
}

/** Returns a short selector, which may match several elements: at most four levels, from the nearest id down. */
function cssSelector(start: Element): string {
  const parts: string[] = [];
  for (let element: Element | null = start; element && parts.length < SELECTOR_LEVELS; ) {
    const id = idOf(element);
    if (id) {
      parts.unshift(`#${CSS.escape(id)}`);
      break;
    }
    parts.unshift(selectorPart(element));
    element = element.parentElement;
  }
  return parts.join(' > ');
}

/** `form.id` would return a field named "id", if the form has one. */
const idOf = (element: Element) => element.getAttribute('id');

function selectorPart(element: Element): string {
  const classes = [...element.classList].slice(0, SELECTOR_CLASSES).map((name) => `.${CSS.escape(name)}`);
  const alike = [...(element.parentElement?.children ?? [])].filter(
    ({ tagName }) => tagName === element.tagName,
  );
  const position = alike.length > 1 ? `:nth-of-type(${alike.indexOf(element) + 1})` : '';
  return element.tagName.toLowerCase() + classes.join('') + position;
}
