import type { KeptStorage } from './keepStorage';

/**
 * Takes the place of the browser's own `localStorage`, which may be forbidden, full, or empty since another browser has
 * held it until now.
 */
export function createPageStorage({ texts, change }: KeptStorage): Storage {
  const held = new Map(Object.entries(texts));
  // Other windows have changed something; listeners of the page come later, and find it here.
  window.addEventListener(
    'storage',
    ({ key, newValue }) => {
      if (key === null) held.clear();
      else if (newValue === null) held.delete(key);
      else held.set(key, newValue);
    },
    { capture: true },
  );
  return {
    get length() {
      return held.size;
    },
    key: (index) => [...held.keys()][index] ?? null,
    getItem: (key) => held.get(`${key}`) ?? null,
    setItem(key, value) {
      const text = `${value}`;
      if (held.get(`${key}`) === text) return;
      held.set(`${key}`, text);
      change({ [key]: text });
    },
    removeItem(key) {
      if (held.delete(`${key}`)) change({ [key]: null });
    },
    clear() {
      const removed = Object.fromEntries([...held.keys()].map((key) => [key, null]));
      held.clear();
      change(removed);
    },
  };
}
