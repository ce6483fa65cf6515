/** Brings the course's styles, which come after the page's start as its scripts do. Settles when they apply. */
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
