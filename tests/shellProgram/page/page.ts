document.body.textContent = 'A shell and nothing else';
