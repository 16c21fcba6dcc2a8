// The main window's page: it starts here.
const root = document.getElementById('root')!;
root.textContent = 'Tessel';
root.style.cssText =
  'display: grid; place-items: center; height: 100%; color: #c8ccd8; font: 32px sans-serif';
