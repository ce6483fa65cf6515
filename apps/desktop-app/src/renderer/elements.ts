import { composerElements } from './composer/elements';
import { conversationElements } from './conversation/elements';
import { headerElements } from './header/elements';
import { learningElements } from './learning/elements';
import { projectElements } from './projects/elements';
import { settingsElements } from './settings/elements';
import { sidebarElements } from './sidebar/elements';
import { skillElements } from './skills/elements';
import { workbenchElements } from './workbench/elements';

export type PageElements = ReturnType<typeof collectElements>;

/** Finds an element of the page's markup by its id, and checks its type. */
export type Find = <E extends HTMLElement>(id: string, type: new () => E) => E;

/** Looks up the elements that the scripts use. Throws if the markup lacks one of them. */
export function collectElements(document: Document) {
  const missing: string[] = [];

  const find: Find = (id, type) => {
    const element = document.getElementById(id);
    if (!(element instanceof type)) missing.push(id);
    return element as InstanceType<typeof type>;
  };

  const elements = {
    keyStoreNote: find('key-store-note', HTMLElement),
    signInScreen: find('sign-in-screen', HTMLElement),
    earlierWorkNote: find('earlier-work-note', HTMLElement),
    signInAddress: find('sign-in-address', HTMLElement),
    signInBtn: find('sign-in-btn', HTMLButtonElement),
    announcer: find('announcer', HTMLElement),
    chatScreen: find('chat-screen', HTMLElement),
    ...sidebarElements(find),
    ...headerElements(find),
    ...conversationElements(find),
    ...composerElements(find),
    ...learningElements(find),
    ...projectElements(find),
    ...settingsElements(find),
    ...skillElements(find),
    ...workbenchElements(find),
  };
  if (missing.length > 0) throw new Error(`The page lacks these elements: ${missing.join(', ')}`);
  return elements;
}
