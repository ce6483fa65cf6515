/**
 * Loads the course's stylesheet separately, so that it does not delay the page's start. Resolves when the styles apply.
 */
export function loadLearningStyles(): Promise<void> {
  const link = document.createElement('link');
  link.rel = 'stylesheet';
  link.href = 'learning.css';
  return new Promise((resolve, reject) => {
    link.addEventListener('load', () => resolve());
    link.addEventListener('error', () => reject(new Error('learning.css is missing')));
    document.head.append(link);
  });
}
